import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { promisify } from 'node:util';
import { isIntelRuntime } from '../../../bridge/intel-runtimes.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { InstallError } from '../downloads/install-failure.ts';

const log = createLogger('Java');

/** Rosetta itself. An upgrade of macOS may remove it, but leave other files of Rosetta. */
const ROSETTA = '/Library/Apple/usr/libexec/oah/libRosettaRuntime';

/** The player enters this in Terminal. */
export const INSTALL_ROSETTA = 'softwareupdate --install-rosetta';

/**
 * Fails when a runtime for Intel needs Rosetta, and Rosetta is missing: macOS installs it only on
 * demand. The error says what the player has to do. Windows runs such programs without help.
 */
export async function assertRosettaFor(component: string): Promise<void> {
  if (!platformInfo.isMacOS || !isIntelRuntime(component)) return;
  // Looks for the file first: newer systems may have no `true` for Intel, and then `arch` fails.
  if (existsSync(ROSETTA)) return;
  try {
    await promisify(execFile)('/usr/bin/arch', ['-x86_64', '/usr/bin/true']);
  } catch (error) {
    log.error('Programs for Intel can not be run:', errorMessage(error));
    throw new InstallError(
      'This version of the game needs Rosetta, a part of macOS that is not installed yet. Open ' +
        `Terminal, enter "${INSTALL_ROSETTA}" and try again.`,
      { reason: 'rosetta_missing', retryable: true, detail: INSTALL_ROSETTA },
    );
  }
}
