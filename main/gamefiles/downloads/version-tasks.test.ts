/*
 * Gives each builder a version with a name that climbs out of its folder, and expects an error
 * while the task is built, before any download could start.
 */
import { expect, test } from 'vitest';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import {
  buildAssetIndexTask,
  buildClientJarTask,
  buildJarModTasks,
  buildLoggingConfigTask,
} from './version-tasks.ts';

const file = { url: 'https://files.invalid/file', sha1: '', size: 0 };
const outside = '../../outside';

test.each<[string, Partial<ResolvedVersion>, (version: ResolvedVersion) => unknown]>([
  ['jar', { jar: outside, clientDownload: file }, buildClientJarTask],
  [
    'jar mod',
    { jar: 'odd', jarMods: { base: file, files: [{ ...file, file: outside }] } },
    buildJarModTasks,
  ],
  ['asset index', { assetIndex: { ...file, id: outside } }, buildAssetIndexTask],
  [
    'log configuration',
    { logging: { client: { argument: '', type: '', file: { ...file, id: outside } } } },
    buildLoggingConfigTask,
  ],
])('a stranger’s version can’t have its %s written outside of its folder', (_, version, build) => {
  // For the jar mod, `odd/jarmods/../../outside` would still end inside the versions folder. So
  // the climbing itself must be refused, not just a target outside.
  expect(() => build(version as ResolvedVersion)).toThrow('Refusing unsafe traversal');
});
