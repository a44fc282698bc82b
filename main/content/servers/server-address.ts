import { Resolver } from 'node:dns/promises';
import { isIP } from 'node:net';
import { DEFAULT_SERVER_PORT } from '../../../bridge/server-port.ts';

export interface ServerAddress {
  host: string;
  /** 1 to 65535. */
  port: number;
}

const LOOK_UP_MS = 3000;

/** Reads an address as players write it: a name or an IP address, perhaps with a port. */
export function parseServerAddress(text: string): ServerAddress {
  const { host, port } = splitAddress(text);
  if (host === '') throw new Error(`Invalid server address: ${text}`);
  return { host, port: port === undefined ? DEFAULT_SERVER_PORT : parsePort(port, text) };
}

/** Where the game connects to. If no port is given, a DNS record may name another machine and port. */
export async function resolveServerSrv(
  asked: ServerAddress,
  resolver = new Resolver(),
): Promise<ServerAddress> {
  const { host, port } = asked;
  if (port !== DEFAULT_SERVER_PORT || isIP(host) !== 0 || host === 'localhost') return asked;
  const limit = setTimeout(() => resolver.cancel(), LOOK_UP_MS);
  try {
    const records = await resolver.resolveSrv(`_minecraft._tcp.${host}`);
    records.sort((a, b) => a.priority - b.priority || b.weight - a.weight);
    const [first] = records;
    // An empty name says that there is no such service.
    return first?.name ? { host: first.name, port: first.port } : asked;
  } catch {
    // Most servers have no such record.
    return asked;
  } finally {
    clearTimeout(limit);
  }
}

function splitAddress(text: string): { host: string; port?: string } {
  const address = text.trim();
  if (address.startsWith('[')) {
    const end = address.indexOf(']');
    if (end < 0) throw new Error(`Invalid bracketed address: ${text}`);
    const rest = address.slice(end + 1);
    return { host: address.slice(1, end), ...(rest.startsWith(':') && { port: rest.slice(1) }) };
  }
  const parts = address.split(':');
  // With more colons it is an IPv6 address.
  return parts.length === 2 ? { host: parts[0]!, port: parts[1]! } : { host: address };
}

function parsePort(port: string, address: string): number {
  const number = /^\d{1,5}$/.test(port) ? Number(port) : 0;
  if (number < 1 || number > 65535) throw new Error(`Invalid port in server address: ${address}`);
  return number;
}
