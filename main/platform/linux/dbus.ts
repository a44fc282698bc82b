/*
 * Speaks the D-Bus protocol over the session's Unix socket, as caller, signal listener and served
 * object at once. Connecting finds the socket, authenticates in text lines, and only then switches
 * to binary messages, the first of which must be Hello. Outgoing messages get a growing serial
 * number, under which a call waits for its answer. Incoming bytes gather until a message is whole;
 * each message is then handled in a turn of its own and goes to a handler, to matching listeners
 * or to the waiting call.
 */
import net from 'node:net';
import path from 'node:path';
import type { Unsubscribe } from '../platform.ts';
import { WireReader, WireWriter } from './dbus-wire.ts';

const CALL = 1;
const ANSWER = 2;
const FAILURE = 3;
const SIGNAL = 4;

/** Numbers of the header's fields, with their types. */
const FIELDS = {
  path: [1, 'o'],
  interface: [2, 's'],
  member: [3, 's'],
  errorName: [4, 's'],
  replySerial: [5, 'u'],
  destination: [6, 's'],
  sender: [7, 's'],
  signature: [8, 'g'],
} as const;

/**
 * The keys must be those of FIELDS, since sending and parsing look the values up by these names.
 */
type Headers = {
  path?: string;
  interface?: string;
  member?: string;
  errorName?: string;
  replySerial?: number;
  destination?: string;
  sender?: string;
  signature?: string;
};

interface Message extends Headers {
  type: number;
  serial: number;
  body: unknown[];
}

export interface Call {
  destination: string;
  path: string;
  interface: string;
  member: string;
  /** Types of the arguments. */
  signature?: string;
  args?: unknown[];
}

/** An object's answer to a call. Undefined stands for an answer without values. */
export type Answer = [signature: string, values: unknown[]] | undefined;
export type ObjectHandler = (call: {
  interface: string | undefined;
  member: string;
  args: unknown[];
}) => Answer;

export interface SignalMatch {
  path?: string;
  interface: string;
  member: string;
}

const CALL_TIMEOUT_MS = 10_000;

/** A connection with the desktop's message bus. */
export class DBus {
  readonly #socket: net.Socket;
  readonly #waiting = new Map<
    number,
    { resolve: (values: unknown[]) => void; reject: (error: Error) => void }
  >();
  readonly #signals = new Set<{ match: SignalMatch; listener: (args: unknown[]) => void }>();
  readonly #objects = new Map<string, ObjectHandler>();
  #received = Buffer.alloc(0);
  /**
   * Raised before use, so the first message has 1: D-Bus forbids the serial 0.
   */
  #lastSerial = 0;
  /** The name that the bus gave to this connection. */
  name = '';
  /** Resolves when the bus has gone, as it does at the end of the desktop's session. */
  readonly ended: Promise<void>;

  /** Fails when no bus runs. */
  static async connect(env: NodeJS.ProcessEnv = process.env): Promise<DBus> {
    const socket = net.connect(socketPath(env));
    await authenticate(socket);
    const bus = new DBus(socket);
    [bus.name] = (await bus.callBus('Hello')) as [string];
    return bus;
  }

  private constructor(socket: net.Socket) {
    this.#socket = socket;
    socket.on('data', (chunk: Buffer) => this.#read(chunk));
    // Without a listener, Node would throw the error. Destroying the socket leads to the close
    // event, which fails the waiting calls.
    socket.on('error', () => socket.destroy());
    this.ended = new Promise((resolve) => {
      socket.on('close', () => {
        for (const { reject } of this.#waiting.values()) reject(new Error('The bus has gone'));
        this.#waiting.clear();
        resolve();
      });
    });
    // The bus alone doesn't keep the program running.
    socket.unref();
  }

  close(): void {
    this.#socket.destroy();
  }

  call({ args = [], ...headers }: Call): Promise<unknown[]> {
    const { promise, resolve, reject } = Promise.withResolvers<unknown[]>();
    const serial = this.#send(CALL, headers, args);
    const timer = setTimeout(() => {
      this.#waiting.delete(serial);
      reject(new Error(`${headers.interface}.${headers.member} was not answered`));
    }, CALL_TIMEOUT_MS);
    // Early enough, though the message is sent already: an answer is handled in a later turn of
    // the event loop.
    this.#waiting.set(serial, { resolve, reject });
    // Otherwise the timer would keep the program running for up to ten seconds after the answer.
    return promise.finally(() => clearTimeout(timer));
  }

  callBus(member: string, signature?: string, args?: unknown[]): Promise<unknown[]> {
    return this.call({
      destination: 'org.freedesktop.DBus',
      path: '/org/freedesktop/DBus',
      interface: 'org.freedesktop.DBus',
      member,
      ...(signature ? { signature, args: args ?? [] } : {}),
    });
  }

  async onSignal(match: SignalMatch, listener: (args: unknown[]) => void): Promise<Unsubscribe> {
    const entry = { match, listener };
    // Comes before the request to the bus, so the listener is there by the time the bus passes on
    // the first matching signal.
    this.#signals.add(entry);
    const rule = Object.entries(match).map(([name, value]) => `${name}='${value}'`);
    await this.callBus('AddMatch', 's', [["type='signal'", ...rule].join()]);
    return () => void this.#signals.delete(entry);
  }

  emitSignal(headers: SignalMatch & { path: string }, signature: string, args: unknown[]): void {
    this.#send(SIGNAL, { ...headers, signature }, args);
  }

  /** Answers other programs' calls to this object. If the handler throws, the call fails. */
  serve(objectPath: string, handler: ObjectHandler): void {
    this.#objects.set(objectPath, handler);
  }

  #send(type: number, headers: Headers, args: unknown[]): number {
    const serial = ++this.#lastSerial;
    // The body is written first because the header states its length. It has a writer of its own,
    // so that its padding doesn't depend on the header.
    const body = new WireWriter();
    if (headers.signature) body.writeAll(headers.signature, args);
    const message = new WireWriter();
    // Byte order (l for little-endian), type, flags, protocol version, length of the body and
    // serial: 12 bytes in all.
    message.writeAll('yyyyuu', ['l'.charCodeAt(0), type, 0, 1, body.bytes.length, serial]);
    const fields = Object.entries(FIELDS).flatMap(([name, [code, signature]]) => {
      const value = headers[name as keyof Headers];
      return value === undefined ? [] : [[code, { signature, value }]];
    });
    message.write('a(yv)', fields);
    // The body begins at a multiple of 8, and the header is padded even if no body follows.
    message.align(8);
    if (!this.#socket.destroyed) this.#socket.write(Buffer.concat([message.bytes, body.bytes]));
    return serial;
  }

  #read(chunk: Buffer): void {
    this.#received = Buffer.concat([this.#received, chunk]);
    for (;;) {
      // A chunk may hold part of a message or several, so the loop takes whole ones until the rest
      // is too short.
      const parsed = parseMessage(this.#received);
      if (!parsed) return;
      this.#received = this.#received.subarray(parsed.length);
      // Code that awaits an answer must run before the next message is handled.
      setImmediate(() => this.#receive(parsed.message));
    }
  }

  #receive(message: Message): void {
    const { type, body } = message;
    if (type === CALL) {
      this.#answer(message);
    } else if (type === SIGNAL) {
      for (const { match, listener } of this.#signals) {
        const isMatch = Object.entries(match).every(
          ([name, value]) => message[name as keyof SignalMatch] === value,
        );
        if (isMatch) listener(body);
      }
    } else {
      const caller = this.#waiting.get(message.replySerial!);
      this.#waiting.delete(message.replySerial!);
      if (type === ANSWER) caller?.resolve(body);
      else caller?.reject(new Error(`${message.errorName}: ${String(body[0] ?? '')}`));
    }
  }

  #answer({ path: objectPath, interface: name, member, sender, serial, body }: Message): void {
    const reply: Headers = { replySerial: serial, ...(sender ? { destination: sender } : {}) };
    try {
      const handler = this.#objects.get(objectPath!);
      // Thrown inside the try, so the caller gets an error message and the connection goes on.
      if (!handler) throw new Error(`No object ${objectPath}`);
      // For undefined, the empty list leaves both names undefined, and an answer without signature
      // or values is sent.
      const [signature, values] = handler({ interface: name, member: member!, args: body }) ?? [];
      this.#send(ANSWER, { ...reply, ...(signature ? { signature } : {}) }, values ?? []);
    } catch (error) {
      const errorName = 'org.freedesktop.DBus.Error.Failed';
      this.#send(FAILURE, { ...reply, errorName, signature: 's' }, [String(error)]);
    }
  }
}

function socketPath(env: NodeJS.ProcessEnv): string {
  for (const address of (env.DBUS_SESSION_BUS_ADDRESS ?? '').split(';')) {
    // Takes the first usable address of the list: unix:path=/run/bus,guid=ab gives /run/bus. An
    // abstract name gets a leading zero character, by which Linux tells it from a path.
    const [, kind, value] = /^unix:(?:.*,)?(path|abstract)=([^,]*)/.exec(address) ?? [];
    if (value) return (kind === 'abstract' ? '\0' : '') + decodeURIComponent(value);
  }
  if (env.XDG_RUNTIME_DIR) return path.join(env.XDG_RUNTIME_DIR, 'bus');
  throw new Error('This session has no message bus');
}

/** Needs no password: the system tells the bus which user has opened the socket. */
function authenticate(socket: net.Socket): Promise<void> {
  return new Promise((resolve, reject) => {
    socket.once('error', reject);
    socket.once('connect', () => {
      // The user's id goes as the hexadecimal form of its decimal digits: 1000 becomes 31303030.
      const user = Buffer.from(String(process.getuid?.() ?? 0)).toString('hex');
      socket.write(`\0AUTH EXTERNAL ${user}\r\n`);
    });
    // Heard once only: after BEGIN, the same socket carries binary messages, which the
    // constructor's listener reads.
    socket.once('data', (answer: Buffer) => {
      socket.off('error', reject);
      if (!answer.toString('latin1').startsWith('OK')) {
        socket.destroy();
        reject(new Error('The message bus refused this user'));
        return;
      }
      socket.write('BEGIN\r\n');
      resolve();
    });
  });
}

/**
 * The 12 bytes of yyyyuu and the 4-byte length of the header's fields.
 */
const FIXED_HEADER_BYTES = 16;

/** Undefined until the bytes of a whole message are there. */
function parseMessage(bytes: Buffer): { message: Message; length: number } | undefined {
  if (bytes.length < FIXED_HEADER_BYTES) return undefined;
  const isLittle = bytes[0] === 'l'.charCodeAt(0);
  const reader = new WireReader(bytes, { isLittle });
  const [, type, , , bodyLength, serial] = reader.readAll('yyyyuu') as number[];
  // Read by its offset, so that the reader stays at 12, where the array with this length begins.
  const fieldsLength = isLittle ? bytes.readUInt32LE(12) : bytes.readUInt32BE(12);
  // With 109 bytes of fields, 16 + 109 = 125 is rounded up to 128, and a body of 20 bytes ends the
  // message at 148.
  const bodyAt = Math.ceil((FIXED_HEADER_BYTES + fieldsLength) / 8) * 8;
  const length = bodyAt + bodyLength!;
  if (bytes.length < length) return undefined;

  const fields = new Map(reader.read('a(yv)') as [number, unknown][]);
  const headers = Object.fromEntries(
    Object.entries(FIELDS)
      .filter(([, [code]]) => fields.has(code))
      .map(([name, [code]]) => [name, fields.get(code)]),
  ) as Headers;
  // Alignment counts from the start of the body.
  const body = new WireReader(bytes.subarray(bodyAt, length), { isLittle });
  return {
    message: {
      ...headers,
      type: type!,
      serial: serial!,
      body: body.readAll(headers.signature ?? ''),
    },
    length,
  };
}
