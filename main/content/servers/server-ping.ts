import type { Resolver } from 'node:dns/promises';
import type { ServerPingStatus } from '../../../bridge/records/game-servers.ts';
import { pingServerLegacy } from './legacy-ping.ts';
import { pingServerModern } from './modern-ping.ts';
import { parseServerAddress, resolveServerSrv } from './server-address.ts';
import { ServerConnection } from './server-connection.ts';

interface PingOptions {
  /** How long the modern and the legacy ping may each take. */
  limitMs?: number;
  resolver?: Resolver;
}

/** If the modern and the legacy ping both fail, the error is that of the modern one. */
export async function pingServer(
  address: string,
  { limitMs = 10_000, resolver }: PingOptions = {},
): Promise<ServerPingStatus> {
  const asked = parseServerAddress(address);
  const connectTo = await resolveServerSrv(asked, resolver);
  const attempt = async (ping: typeof pingServerModern): Promise<ServerPingStatus> => {
    using connection = await ServerConnection.open(connectTo, limitMs);
    return await ping(connection, asked);
  };
  try {
    return await attempt(pingServerModern);
  } catch (error) {
    return attempt(pingServerLegacy).catch(() => {
      throw error;
    });
  }
}
