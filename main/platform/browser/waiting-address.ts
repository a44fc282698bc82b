import { once } from 'node:events';
import { createServer, type AddressInfo, type Server } from 'node:net';
import { PAGE_ORIGIN } from '../../../bridge/scheme-address.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Windows/Browser');

/**
 * The first window opens before anything can answer its requests, and the browser would soon say that
 * the site can't be reached. So it opens for an address that takes the request and never answers: it
 * stays empty until its page takes over. The port is open for no longer than that, to this machine
 * alone, and what it receives is ignored.
 *
 * The address lies at the pages' own host: for any other one the browser would have to start a second
 * process before the first page shows.
 */
export class WaitingAddress {
  #server: Server | undefined;

  async open(): Promise<string> {
    this.close();
    const server = createServer((socket) => {
      // If the request weren't read, the end of the connection would not be noticed.
      socket.resume().unref();
      socket.on('error', () => undefined);
    });
    this.#server = server.unref();
    try {
      await once(server.listen(0, '127.0.0.1'), 'listening');
      return `${PAGE_ORIGIN}:${(server.address() as AddressInfo).port}/`;
    } catch (error) {
      log.debug('The first window can’t wait:', errorMessage(error));
      return `${PAGE_ORIGIN}/`;
    }
  }

  /** Accepts no new connections. Open ones stay until the browser closes them. */
  close(): void {
    this.#server?.close();
    this.#server = undefined;
  }
}
