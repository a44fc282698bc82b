/*
 * Runs withUtf8 on small environments and compares the whole result, so an untouched environment
 * is checked as strictly as an added LC_ALL.
 */
import { expect, test } from 'vitest';
import { platformInfo } from './platform-info.ts';
import { withUtf8 } from './utf8-locale.ts';

test.each<[NodeJS.ProcessEnv, string | undefined]>([
  [{}, 'C.UTF-8'],
  [{ LC_ALL: 'C', LANG: 'pl_PL.UTF-8' }, 'C.UTF-8'],
  [{ LANG: 'C.utf8' }, undefined],
  [{ LC_ALL: '', LC_CTYPE: 'C.UTF-8', LANG: 'C' }, undefined],
  // Only Linux says that there is no such locale.
  [{ LANG: 'C.UTF-8', LC_TIME: 'xx.UTF-8' }, platformInfo.isLinux ? 'C.UTF-8' : undefined],
  [{ LANG: 'xx.UTF-8', PATH: '/without/the/program/locale' }, undefined],
])('the environment %j ends up with a UTF-8 locale', (env, expected) => {
  // Spreading an undefined expectation adds no key, so those rows demand an unchanged environment.
  expect(withUtf8(env)).toEqual({ ...env, ...(expected && { LC_ALL: expected }) });
});
