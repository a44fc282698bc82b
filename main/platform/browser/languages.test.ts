/*
 * Checks which language tags, most wanted first and joined by commas, come out of sample
 * environments.
 */
import { expect, test } from 'vitest';
import { languagesOf } from './languages.ts';

// An empty `LC_ALL` falls through to `LC_MESSAGES`, which wins over `LANG`.
test.each<[NodeJS.ProcessEnv, string]>([
  [{ LANG: 'pl_PL.UTF-8' }, 'pl-PL,pl'],
  [{ LANG: 'en_US.UTF-8', LC_MESSAGES: 'pt_BR', LC_ALL: '' }, 'pt-BR,pt'],
  [{ LANG: 'de_DE.UTF-8', LANGUAGE: 'es_ES:es:en' }, 'es-ES,es,en'],
  [{ LANG: 'ca_ES.UTF-8@valencia' }, 'ca-ES,ca'],
  [{ LANG: 'C.UTF-8', LANGUAGE: 'pl' }, ''],
  [{ LANG: 'POSIX' }, ''],
  [{}, ''],
])('a session with %j asks for the languages %j', (env, languages) => {
  expect(languagesOf(env).join()).toBe(languages);
});
