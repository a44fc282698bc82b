import type { AccountSummary } from '../../../bridge/records/accounts.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { QuickplayTarget } from '../../../bridge/records/quickplay.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { compareVersionStrings } from '../../../bridge/version-compare.ts';
import { createLogger } from '../../base/log.ts';
import { listInstanceServers } from '../../content/servers/saved-servers.ts';
import { parseServerAddress, resolveServerSrv } from '../../content/servers/server-address.ts';
import { mayBeFromNewerGame } from '../../content/worlds/instance-worlds.ts';
import { appSettings } from '../../core/settings.ts';
import { getQuickplayManager } from '../quickplay/quickplay-manager.ts';
import type { UnlistedServer } from '../quickplay/quickplay-runs.ts';
import type { LaunchQuickplay } from './arguments.ts';

const log = createLogger('Game/Launch');

/**
 * In these versions, quick play opens a newer version's world without a warning, and damages it.
 * The game's menu warns first. Each number is the "DataVersion" of the version's own worlds.
 */
const UNWARY_VERSIONS: ReadonlyMap<string, number> = new Map([
  ['1.20', 3463],
  ['1.20.1', 3465],
  ['1.20.2', 3578],
]);

/** Older versions don't look up a server's SRV record when quick play joins the server. */
const FIRST_TO_LOOK_UP = '1.17';

/**
 * Returns where the game is to begin, and the file in which it notes what is played. There is no
 * such file if the player has switched quick play off.
 */
export async function prepareQuickplay(
  instance: InstanceRecord,
  account: AccountSummary,
  wanted: QuickplayTarget | undefined,
  version: ResolvedVersion,
): Promise<LaunchQuickplay | undefined> {
  const target = await targetFor(instance, wanted, version);
  if (appSettings.disableQuickplay) return target;
  const server = await unlistedServerOf(instance.id, wanted);
  const files = await getQuickplayManager().generatePerRunQuickplayFiles(
    instance.id,
    account.uuid,
    server,
  );
  return { ...target, ...files };
}

/** Undefined for a server in the game's own list: the game notes that server's name itself. */
async function unlistedServerOf(
  instanceId: string,
  quickplay: QuickplayTarget | undefined,
): Promise<UnlistedServer | undefined> {
  if (quickplay?.type !== 'multiplayer') return undefined;
  const { identifier: address, name } = quickplay;
  const listed = await listInstanceServers(instanceId);
  return listed.some((server) => server.address === address) ? undefined : { address, name };
}

/** Returns `wanted` in a form this version can open; undefined if the world would be damaged. */
async function targetFor(
  instance: InstanceRecord,
  wanted: QuickplayTarget | undefined,
  { jar }: ResolvedVersion,
): Promise<QuickplayTarget | undefined> {
  // A custom client has a name of its own, but often uses the jar of a normal version.
  const games = [instance.minecraftVersion, jar];
  const looksUp = games.every((game) => compareVersionStrings(game, FIRST_TO_LOOK_UP) >= 0);
  if (wanted?.type === 'multiplayer' && !looksUp) {
    return { ...wanted, identifier: await lookUpServer(wanted.identifier) };
  }
  const isWorld = wanted?.type === 'singleplayer';
  if (!isWorld || !(await wouldDamage(wanted.identifier, instance, games))) return wanted;
  log.info(`${wanted.identifier} may be from a newer version: the game begins with its menu`);
  return undefined;
}

async function wouldDamage(
  world: string,
  instance: InstanceRecord,
  games: string[],
): Promise<boolean> {
  const number = games.map((game) => UNWARY_VERSIONS.get(game)).find(Boolean);
  return number !== undefined && mayBeFromNewerGame(instance, world, number);
}

async function lookUpServer(address: string): Promise<string> {
  try {
    const asked = parseServerAddress(address);
    const found = await resolveServerSrv(asked);
    return found === asked ? address : `${found.host}:${found.port}`;
  } catch {
    // The game tells what is wrong with the address.
    return address;
  }
}
