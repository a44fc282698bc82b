import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { unlessAborted } from '../../base/abort.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { findGameRuntime } from '../../gamefiles/java/game-runtime.ts';
import { assertRosettaFor } from '../../gamefiles/java/rosetta.ts';
import { getJavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';
import type { InstallRun } from '../install/install-job.ts';
import { phaseProgress } from '../install/phase-progress.ts';

const log = createLogger('Install/Loader');

/** What Java is needed for, as error messages say it. */
export interface JavaPurpose {
  /** The end of the message "Java could not be installed for …", such as "OptiFine". */
  what: string;
  /** The end of the message "Java not installed - cannot …", such as "patch OptiFine". */
  task: string;
}

/**
 * Returns the Java executable for the programs of a version's installer. Installs or repairs this
 * Java runtime first, even if the game itself runs with a Java of the player's own.
 */
export async function prepareProgramJava(
  run: Pick<InstallRun, 'signal' | 'onProgress'>,
  version: ResolvedVersion,
  purpose: JavaPurpose,
): Promise<string> {
  const java = getJavaRuntimeManager();
  // Uses the game vendor's Java, whatever the player has chosen: other vendors may have no old Java
  // versions for newer Macs.
  const { wanted, present } = await unlessAborted(findGameRuntime(version, java), run.signal);
  const component = present ?? wanted;
  await assertRosettaFor(component);
  if (java.isInstalled(component)) await repair(component, run);
  else await install(component, run, purpose);
  const executable = java.getHeadlessExecutablePath(component);
  if (executable) return executable;
  throw new Error(`Java component ${component} not installed - cannot ${purpose.task}`);
}

async function install(
  component: string,
  { signal, onProgress }: Pick<InstallRun, 'signal' | 'onProgress'>,
  { what }: JavaPurpose,
): Promise<void> {
  onProgress(phaseProgress('running_processors', 'Installing Java runtime...'));
  const installing = getJavaRuntimeManager().downloadComponent(component);
  const result = await unlessAborted(installing, signal);
  if (result.success) return;
  const message = `Java runtime "${component}" could not be installed for ${what}. ${result.error}`;
  throw new Error(message.trim());
}

async function repair(
  component: string,
  { signal, onProgress }: Pick<InstallRun, 'signal' | 'onProgress'>,
): Promise<void> {
  const repairing = getJavaRuntimeManager()
    .verifyAndRepair(component, ({ missing, mismatched }) => {
      log.warn(
        `Java runtime "${component}" is incomplete (missing: ${missing.length}, ` +
          `mismatched: ${mismatched.length}). Repairing before processors run...`,
      );
      onProgress(phaseProgress('running_processors', 'Repairing Java runtime...'));
    })
    .catch((error: unknown) => {
      const reason = errorMessage(error);
      log.warn(`Java runtime verification failed to run for "${component}":`, reason);
      return undefined;
    });
  const result = await unlessAborted(repairing, signal);
  if (!result || result.success) return;
  const message = `Java runtime "${component}" is incomplete and could not be repaired automatically. ${result.error ?? ''}`;
  throw new Error(message.trim());
}
