import { expect, test } from 'vitest';
import { withUtf8 } from './utf8-locale.ts';

test.each<[NodeJS.ProcessEnv, string | undefined]>([
  [{}, 'C.UTF-8'],
  [{ LC_ALL: 'C', LANG: 'pl_PL.UTF-8' }, 'C.UTF-8'],
  [{ LANG: 'pl_PL.utf8' }, undefined],
  [{ LC_ALL: '', LC_CTYPE: 'pl_PL.UTF-8', LANG: 'C' }, undefined],
])('the environment %j ends up with a UTF-8 locale', (env, expected) => {
  expect(withUtf8(env)).toEqual({ ...env, ...(expected && { LC_ALL: expected }) });
});
