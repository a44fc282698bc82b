/*
 * Builds the address by which a server is copied and joined, without a port if it is missing, 0 or
 * the default.
 */
import type { ServerEntry } from '../../../bridge/records/servers.ts';
import { DEFAULT_SERVER_PORT } from '../../../bridge/server-port.ts';

/** Leaves out the default port, as players do. */
function formatServerAddress(address: string, port?: number): string {
  return port && port !== DEFAULT_SERVER_PORT ? `${address}:${port}` : address;
}

export function serverRecordAddress({ address, port }: ServerEntry): string {
  return formatServerAddress(address, port);
}
