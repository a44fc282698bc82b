import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import type { ServerAddress } from './server-address.ts';

/** A connection for a single ping. `take(length)` waits until `length` bytes have arrived. */
export class ServerConnection implements Disposable {
  readonly #socket: Socket;
  readonly #chunks: AsyncIterator<Buffer>;
  readonly #limit: NodeJS.Timeout;
  #received: Buffer = Buffer.alloc(0);

  private constructor(socket: Socket, limitMs: number) {
    this.#socket = socket;
    this.#chunks = socket[Symbol.asyncIterator]();
    this.#limit = setTimeout(() => socket.destroy(new Error('Ping timed out')), limitMs);
    // Without a listener, an error would end the program. The next `take` still throws the error.
    socket.on('error', () => {});
  }

  /** `limitMs` limits the whole life of the connection, not only its opening. */
  static async open(address: ServerAddress, limitMs: number): Promise<ServerConnection> {
    const connection = new ServerConnection(connect({ ...address, noDelay: true }), limitMs);
    try {
      await once(connection.#socket, 'connect');
      return connection;
    } catch (error) {
      connection[Symbol.dispose]();
      throw error;
    }
  }

  [Symbol.dispose](): void {
    clearTimeout(this.#limit);
    this.#socket.destroy();
  }

  send(bytes: Buffer): void {
    this.#socket.write(bytes);
  }

  async take(length: number): Promise<Buffer> {
    while (this.#received.length < length) {
      const { done, value } = await this.#chunks.next();
      if (done) throw new Error('Connection closed');
      this.#received = Buffer.concat([this.#received, value]);
    }
    const taken = this.#received.subarray(0, length);
    this.#received = this.#received.subarray(length);
    return taken;
  }
}
