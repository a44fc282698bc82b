import type { FailedStart } from '../../../bridge/records/game.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { QuickplayTarget } from '../../../bridge/records/quickplay.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { isCopyBrokenOff } from '../../core/broken-off-copy.ts';
import { showMainWindow } from '../../core/windows/main-window.ts';
import { getInstanceManager, loadInstances } from '../records/instance-manager.ts';
import { getGameRunner } from './game-runner.ts';

const log = createLogger('Game');

/** "second-instance": the player has started the launcher again while it was running. */
export type LaunchSource = 'cold-start' | 'second-instance';

/** By instance. */
const failedStarts = new Map<string, FailedStart>();

/** Starts the instance that a shortcut or the command line names. Never fails. */
export async function autoLaunchInstance(id: string, source: LaunchSource): Promise<void> {
  try {
    const instance = (await loadInstances()).getInstance(id);
    if (!instance) {
      log.warn(`Auto-launch: instance not found (${source}): ${id}`);
      return;
    }
    // An impatient player has clicked twice.
    if (getGameRunner().isLaunchingOrRunning(id)) return;
    log.info(`Auto-launching ${id} (${source})`);
    if (!(await start(instance))) leaveToWindow(instance);
  } catch (error) {
    log.error(`Auto-launch failed for ${id}:`, errorMessage(error));
  }
}

/** Starts a game after its installation, for a window that was closed meanwhile. Never fails. */
export async function launchForWindow(id: string, target?: QuickplayTarget): Promise<void> {
  const instance = getInstanceManager().getInstance(id);
  if (instance && !(await start(instance, target))) leaveToWindow(instance);
}

/**
 * Returns each failed start only once. The main window then shows the player the error, or installs
 * what is missing and starts the game.
 */
export function takeFailedStarts(): FailedStart[] {
  const taken = [...failedStarts.values()];
  failedStarts.clear();
  return taken;
}

/** Lets the main window start the game. With a `failure`, the window only shows that failure. */
export function leaveToWindow(
  { id, name }: InstanceRecord,
  failure?: FailedStart['failure'],
): void {
  failedStarts.set(id, { instanceId: id, instanceName: name, ...(failure && { failure }) });
  broadcastToWindows('game:failed-start', {});
}

async function start(
  { id, directory }: InstanceRecord,
  target?: QuickplayTarget,
): Promise<boolean> {
  // An earlier failure is no news any more.
  failedStarts.delete(id);
  const runner = getGameRunner();
  const { installed, reason } = await runner.isInstalled(id);
  if (installed === false) {
    log.info(`${id} must be installed first: ${reason}`);
    return false;
  }
  // The next launch only fails with a warning, and the one after it starts the game. The window must
  // ask for both, or the player would never read the warning.
  if (isCopyBrokenOff(directory)) {
    log.info(`Not all files of ${id} were copied`);
    showMainWindow();
    return false;
  }
  try {
    await runner.launch(id, target);
    return true;
  } catch (error) {
    log.error(`Auto-launch failed for ${id}:`, errorMessage(error));
    return false;
  }
}
