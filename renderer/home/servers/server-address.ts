import type { ServerEntry } from '../../../bridge/records/servers.ts';

export const DEFAULT_PORT = 25565;

/** The usual port is left out, as players write addresses. */
export function formatServerAddress(address: string, port?: number): string {
  return port && port !== DEFAULT_PORT ? `${address}:${port}` : address;
}

export function serverRecordAddress({ address, port }: ServerEntry): string {
  return formatServerAddress(address, port);
}
