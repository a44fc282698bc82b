import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { RemovedMod } from '../../../bridge/records/security.ts';
import { createLogger } from '../../base/log.ts';
import { scanInstanceMods, type ModScanResult } from '../../content/malware/mod-scan.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { GameRunnerError } from './launch-error.ts';

const log = createLogger('Game/Launch');

/** Removed mods of which no window has told the player yet. */
const untold: RemovedMod[] = [];

/** The launch goes on with the mods that are left. Returns whether some were removed. */
export async function removeMaliciousMods(instance: InstanceRecord): Promise<boolean> {
  const { removed, undeletable } = await scan(instance);
  if (removed.length > 0) {
    const names = removed.map(({ filename }) => filename);
    log.warn(`Mods removed from ${instance.name} before its launch:`, names);
    untold.push(...removed);
    broadcastToWindows('game:mods-removed', {});
  }
  if (undeletable.length > 0) {
    const message = 'A malicious mod could not be deleted, and would start with the game.';
    throw new GameRunnerError('MALICIOUS_MOD', message, undeletable.join('\n'));
  }
  return removed.length > 0;
}

/** Returns each removed mod only once, for the window that tells the player. */
export function takeRemovedMods(): RemovedMod[] {
  return untold.splice(0);
}

async function scan(
  instance: InstanceRecord,
): Promise<Pick<ModScanResult, 'removed' | 'undeletable'>> {
  try {
    return await scanInstanceMods(instance, { contentScan: false });
  } catch (error) {
    log.error(`The mods of ${instance.name} could not be scanned:`, error);
    return { removed: [], undeletable: [] };
  }
}
