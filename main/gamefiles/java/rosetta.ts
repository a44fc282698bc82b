import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { promisify } from 'node:util';
import { isIntelRuntime } from '../../../bridge/intel-runtimes.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';

const log = createLogger('Java');

const ROSETTA = '/Library/Apple/usr/share/rosetta/rosetta';

/**
 * Fails with what the player has to do: with Rosetta a Mac runs programs for Intel's processors, but
 * it comes only with the first that asks for it. Windows has its own way from the start.
 */
export async function assertRosettaFor(component: string): Promise<void> {
  if (!platformInfo.isMacOS || !isIntelRuntime(component)) return;
  // Newer systems may have the program that is tried below for Apple's processors alone.
  if (existsSync(ROSETTA)) return;
  try {
    await promisify(execFile)('/usr/bin/arch', ['-x86_64', '/usr/bin/true']);
  } catch (error) {
    log.error('Programs for Intel can not be run:', errorMessage(error));
    throw new Error(
      'This version of the game needs Rosetta, a part of macOS that is not installed yet. Open ' +
        'Terminal, enter "softwareupdate --install-rosetta" and try again.',
      { cause: error },
    );
  }
}
