/** Writes all that a release offers on this system into `release/`. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { errorMessage } from '../../main/base/errors.ts';
import { readBuildSettings } from '../../main/core/build-settings.ts';
import { hasUpdateSources } from '../../main/core/updater/channels.ts';
import { VERSION } from '../../main/core/version.ts';
import { fail, root } from '../prepare.mjs';
import { makeProgramFolder } from './program-folder.ts';
import { assertReleaseVersion, writeRelease } from './release.ts';
import { readSigningKey } from './signing-key.ts';

// The checks come before anything is deleted, so a wrong version, setting or key leaves an earlier
// release as it was.
orFail(() => assertReleaseVersion(VERSION));
// Ignores the environment variables of this machine: players don't have them.
const settings = orFail(() => readBuildSettings(path.join(root, 'build-settings.json'), {}));
/** The key is only needed if the program can look for updates. */
const signingKey = hasUpdateSources()
  ? orFail(() => readSigningKey(process.env.TARNWICK_SIGNING_KEY, settings.releaseKey))
  : undefined;
const target = path.join(root, 'release');
/**
 * The program folder is put together outside of `release/`, which gets only the packed archive and
 * the files beside it.
 */
const folder = mkdtempSync(path.join(tmpdir(), 'tarnwick-package-'));
try {
  // Clears away archives of earlier versions; `force` lets this pass if there is no such folder
  // yet.
  rmSync(target, { recursive: true, force: true });
  makeProgramFolder(folder, VERSION);
  const archive = await writeRelease(folder, VERSION, target, signingKey);
  console.log(`release/${archive} holds Tarnwick ${VERSION} for this system.`);
  // In this case `signingKey` is undefined as well, so the release was written without a
  // signature.
  if (!hasUpdateSources()) {
    console.log(
      'It will never update itself: main/core/endpoints.ts names no addresses for that. RELEASING.md tells more.',
    );
  }
  if (settings.microsoftClientId === '') {
    console.log(
      "Players can't sign in with Microsoft: build-settings.json names no application. RELEASING.md tells more.",
    );
  }
} finally {
  // Also runs if packing fails, so that no copy of the program stays behind.
  rmSync(folder, { recursive: true, force: true });
}

/**
 * Passes on what `read` returns, or gives `fail` only the message of the error, without its stack.
 */
function orFail<T>(read: () => T): T {
  try {
    return read();
  } catch (error) {
    return fail(errorMessage(error));
  }
}
