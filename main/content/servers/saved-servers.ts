/*
 * Reads the server list from an instance's servers.dat and turns it into records for the bridge.
 * An unknown instance, an absent or unreadable file and a root without a list give an empty
 * result, so a read error doesn't reach the caller. The fields of an entry are checked one by one,
 * because the file may hold values of other types.
 */
import path from 'node:path';
import type { SavedServerEntry } from '../../../bridge/records/game-servers.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { getInstances } from '../../core/registry.ts';
import { readNbtFile, type NbtCompound, type NbtValue } from '../nbt.ts';

const log = createLogger('Servers');

/** The servers that the player saved in the game, in the game's order. */
export async function listInstanceServers(instanceId: string): Promise<SavedServerEntry[]> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return [];
  let root: NbtCompound;
  try {
    root = await readNbtFile(path.join(instance.directory, 'servers.dat'), { depth: 3 });
  } catch (error) {
    // An instance may simply not have this file, so only other errors are logged.
    if (errorCode(error) !== 'ENOENT') {
      log.warn(`Failed to read servers.dat for ${instanceId}:`, errorMessage(error));
    }
    return [];
  }
  const servers = root.get('servers');
  // flatMap passes the position in the whole list, so skipped servers still count: if the first
  // one is hidden, the second keeps index 1.
  return Array.isArray(servers) ? servers.flatMap(toEntry) : [];
}

/** Empty for servers that the game doesn't show either. */
function toEntry(server: NbtValue, index: number): SavedServerEntry | [] {
  if (!(server instanceof Map) || server.get('hidden') === 1) return [];
  const [name, ip, icon] = ['name', 'ip', 'icon'].map((key) => server.get(key));
  const address = typeof ip === 'string' ? ip.trim() : '';
  if (address === '') return [];
  const acceptTextures = server.get('acceptTextures');
  return {
    index,
    name: typeof name === 'string' ? name : address,
    address,
    ...(typeof icon === 'string' && icon && { iconDataUrl: `data:image/png;base64,${icon}` }),
    ...((acceptTextures === 0 || acceptTextures === 1) && { acceptTextures: acceptTextures === 1 }),
  };
}
