import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { AuthError } from './auth-error.ts';

// An import would read all exports of the module. One of them, WebSocket, takes 12 MB of memory.
const { createServer } = process.getBuiltinModule('node:http');

export interface LocalhostServers {
  port: number;
  /** One for each address of "localhost". */
  servers: Server[];
}

/**
 * Listens on the first port that is free at both addresses of "localhost", IPv4 and IPv6.
 * If one address stayed free, another program could listen there and receive the player's sign-in.
 */
export async function listenOnLocalhost(ports: readonly number[]): Promise<LocalhostServers> {
  for (const port of ports) {
    const listening = await listenOnBoth(port);
    if (listening) return listening;
  }
  throw new AuthError(
    'All ports are in use. Please close other applications and try again.',
    'ports_unavailable',
  );
}

export function serverFailure(error: unknown): AuthError {
  return new AuthError(`Failed to start auth server: ${errorMessage(error)}`);
}

/** Undefined when the port is taken on one of the addresses. */
async function listenOnBoth(wanted: number): Promise<LocalhostServers | undefined> {
  const first = await listen(wanted, '127.0.0.1');
  if (first === 'taken') return undefined;
  const { port } = first.address() as AddressInfo;
  try {
    const second = await listen(port, '::1');
    if (second !== 'taken') return { port, servers: [first, second] };
  } catch {
    // This machine has no IPv6, so no other program can listen there.
    return { port, servers: [first] };
  }
  first.close();
  return undefined;
}

function listen(port: number, address: string): Promise<Server | 'taken'> {
  const server = createServer();
  return new Promise((resolve, reject) => {
    server.once('error', (error) => {
      // EACCES: Windows keeps the port for itself.
      if (['EADDRINUSE', 'EACCES'].includes(errorCode(error) ?? '')) resolve('taken');
      else reject(serverFailure(error));
    });
    server.listen(port, address, () => resolve(server));
  });
}
