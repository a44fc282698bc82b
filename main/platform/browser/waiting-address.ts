import { once } from 'node:events';
import { createServer, type AddressInfo, type Server } from 'node:net';
import { PAGE_ORIGIN } from '../../../bridge/scheme-address.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Windows/Browser');

/**
 * The first window opens before anything can answer its requests, and the browser would soon say
 * that the site can't be reached. So the window first loads this address, which never answers. The
 * window stays empty until its page takes over. Until then the port is open, only to this machine.
 *
 * The address has the same host as the pages. For another host, the browser would have to start a
 * second process before the first page shows.
 */
export class WaitingAddress {
  #server: Server | undefined;

  async open(): Promise<string> {
    this.close();
    const server = createServer((socket) => {
      // The end of the connection is noticed only if the request is read.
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
