import { once } from 'node:events';
import { createServer, type AddressInfo, type Server, type Socket } from 'node:net';

export interface GameServerAnswers {
  /** The status that newer clients get. Without it, the server answers only old clients. */
  status?: unknown;
  /** What an old client gets. */
  legacy?: string;
  /** The reply to a ping, in place of the eight bytes that the client sent. */
  pong?: Buffer;
  /** The server sends its status, but doesn't answer pings. */
  silent?: boolean;
}

/** A Minecraft server that only answers status requests and pings. */
export class GameServer implements AsyncDisposable {
  /** What clients sent, by connection. */
  readonly received: Buffer[] = [];
  readonly #answers: GameServerAnswers;
  readonly #server: Server;
  readonly #sockets = new Set<Socket>();

  private constructor(answers: GameServerAnswers) {
    this.#answers = answers;
    this.#server = createServer((socket) => this.#serve(socket));
  }

  static async start(answers: GameServerAnswers): Promise<GameServer> {
    const server = new GameServer(answers);
    await once(server.#server.listen(0, '127.0.0.1'), 'listening');
    return server;
  }

  get port(): number {
    return (this.#server.address() as AddressInfo).port;
  }

  get address(): string {
    return `127.0.0.1:${this.port}`;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    for (const socket of this.#sockets) socket.destroy();
    await new Promise((resolve) => this.#server.close(resolve));
  }

  #serve(socket: Socket): void {
    const index = this.received.push(Buffer.alloc(0)) - 1;
    this.#sockets.add(socket);
    socket.on('error', () => {});
    socket.on('data', (data) => {
      const isFirst = this.received[index]!.length === 0;
      this.received[index] = Buffer.concat([this.received[index]!, data]);
      if (isFirst) this.#answerFirst(socket, data);
      else if (!this.#answers.silent) {
        socket.write(Buffer.concat([Buffer.from([9, 1]), this.#answers.pong ?? data.subarray(-8)]));
      }
    });
  }

  #answerFirst(socket: Socket, data: Buffer): void {
    const { status, legacy } = this.#answers;
    if (data[0] === 0xfe && legacy !== undefined) {
      const text = Buffer.from(legacy, 'utf16le').swap16();
      socket.end(Buffer.concat([Buffer.from([0xff, 0, legacy.length]), text]));
    } else if (data[0] !== 0xfe && status !== undefined) {
      const json = Buffer.from(JSON.stringify(status));
      const body = Buffer.concat([Buffer.from([0]), length(json.length), json]);
      const bytes = Buffer.concat([length(body.length), body]);
      // Sends the answer in two parts, as a network may deliver it.
      socket.write(bytes.subarray(0, 2));
      setTimeout(() => socket.write(bytes.subarray(2)), 5);
    } else {
      socket.end();
    }
  }
}

/** Encodes a length, always as three bytes, which the protocol allows. */
function length(value: number): Buffer {
  return Buffer.from([(value & 0x7f) | 0x80, ((value >> 7) & 0x7f) | 0x80, value >> 14]);
}
