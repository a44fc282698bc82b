import type { FailedStart } from '../../../bridge/records/game.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { waitForDataDirReady } from '../../core/data-dir/startup.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { getGameRunner } from './game-runner.ts';

const log = createLogger('Game');

/** "second-instance": the running program was told by another copy. */
export type LaunchSource = 'cold-start' | 'second-instance';

/** By instance. */
const failedStarts = new Map<string, FailedStart>();

/** Starts the instance that a shortcut or the command line names. Never fails. */
export async function autoLaunchInstance(id: string, source: LaunchSource): Promise<void> {
  try {
    // No window has asked for the instances while all of them are hidden.
    await waitForDataDirReady();
    await getInstanceManager().initialize();
    const instance = getInstanceManager().getInstance(id);
    if (!instance) {
      log.warn(`Auto-launch: instance not found (${source}): ${id}`);
      return;
    }
    // Of an impatient second click.
    if (getGameRunner().isLaunchingOrRunning(id)) return;
    log.info(`Auto-launching ${id} (${source})`);
    if (await start(id)) return;
    failedStarts.set(id, { instanceId: id, instanceName: instance.name });
    broadcastToWindows('game:failed-start', {});
  } catch (error) {
    log.error(`Auto-launch failed for ${id}:`, errorMessage(error));
  }
}

/**
 * For the main window, which can do more: it installs what a game lacks, as after each new release,
 * and tells the player what else is wrong.
 */
export function takeFailedStarts(): FailedStart[] {
  const taken = [...failedStarts.values()];
  failedStarts.clear();
  return taken;
}

async function start(id: string): Promise<boolean> {
  const runner = getGameRunner();
  const { installed, reason } = await runner.isInstalled(id);
  if (installed === false) {
    log.info(`${id} must be installed first: ${reason}`);
    return false;
  }
  try {
    await runner.launch(id);
    return true;
  } catch (error) {
    log.error(`Auto-launch failed for ${id}:`, errorMessage(error));
    return false;
  }
}
