/** Writes all that a release offers on this system into `release/`. */
import type { KeyObject } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { errorMessage } from '../../main/base/errors.ts';
import { readBuildSettings } from '../../main/core/build-settings.ts';
import { hasUpdateSources } from '../../main/core/updater/channels.ts';
import { VERSION } from '../../main/core/version.ts';
import { fail, root } from '../prepare.mjs';
import { makeProgramFolder } from './program-folder.ts';
import { writeRelease } from './release.ts';
import { readSigningKey } from './signing-key.ts';

const signingKey = findSigningKey();
const target = path.join(root, 'release');
const folder = mkdtempSync(path.join(tmpdir(), 'tarnwick-package-'));
try {
  rmSync(target, { recursive: true, force: true });
  makeProgramFolder(folder, VERSION);
  const archive = await writeRelease(folder, VERSION, target, signingKey);
  console.log(`release/${archive} holds Tarnwick ${VERSION} for this system.`);
} finally {
  rmSync(folder, { recursive: true, force: true });
}

/** None while no copy looks for updates. */
function findSigningKey(): KeyObject | undefined {
  if (!hasUpdateSources()) return undefined;
  try {
    // Variables of this machine don't reach the players.
    const { releaseKey } = readBuildSettings(path.join(root, 'build-settings.json'), {});
    return readSigningKey(process.env.TARNWICK_SIGNING_KEY, releaseKey);
  } catch (error) {
    return fail(errorMessage(error));
  }
}
