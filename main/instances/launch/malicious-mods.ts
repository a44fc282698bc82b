import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { createLogger } from '../../base/log.ts';
import { scanInstanceMods } from '../../content/malware/mod-scan.ts';
import { broadcastToWindows } from '../../core/bridge.ts';

const log = createLogger('Game/Launch');

/** The launch goes on with the mods that are left, whatever the scan finds. */
export async function removeMaliciousMods(instance: InstanceRecord): Promise<void> {
  try {
    const { removed } = await scanInstanceMods(instance, { contentScan: false });
    if (removed.length === 0) return;
    const names = removed.map(({ filename }) => filename);
    log.warn(`Mods removed from ${instance.name} before its launch:`, names);
    broadcastToWindows('game:mods-removed', { instanceId: instance.id, removed });
  } catch (error) {
    log.error(`The mods of ${instance.name} could not be scanned:`, error);
  }
}
