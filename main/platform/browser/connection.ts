import type { Readable, Writable } from 'node:stream';

/** Something that the browser reports, with the page session that it concerns. */
export interface BrowserEvent {
  method: string;
  // oxlint-disable-next-line typescript/no-explicit-any -- as many shapes as the protocol has events
  params: any;
  sessionId?: string;
}

interface Answer {
  id: number;
  result?: unknown;
  error?: { message: string };
}

interface Waiting {
  method: string;
  resolve: (result: never) => void;
  reject: (error: Error) => void;
}

/** The error of a request that gets no answer because the browser has ended. */
export class BrowserGoneError extends Error {
  override name = 'BrowserGoneError';
}

/**
 * The DevTools protocol (CDP) over a pair of pipes: JSON texts, each ended by a zero byte.
 * No port is open, so no other program can take part.
 */
export class BrowserConnection {
  readonly #input: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #onEvent: (event: BrowserEvent) => void;
  readonly #ended = Promise.withResolvers<void>();
  #partial: Buffer[] = [];
  #lastId = 0;
  #isOpen = true;

  constructor(input: Writable, output: Readable, onEvent: (event: BrowserEvent) => void) {
    this.#input = input;
    this.#onEvent = onEvent;
    output.on('data', (chunk: Buffer) => this.#read(chunk));
    output.on('close', () => {
      this.close();
      this.#ended.resolve();
    });
    // `close` rejects the waiting requests, so these errors need no report of their own.
    output.on('error', () => this.close());
    input.on('error', () => this.close());
  }

  /** Resolves when the browser has closed its pipe and all its messages have been read. */
  get ended(): Promise<void> {
    return this.#ended.promise;
  }

  send<T = unknown>(method: string, params: object = {}, sessionId?: string): Promise<T> {
    if (!this.#isOpen) return Promise.reject(new BrowserGoneError(`${method}: no browser`));
    const id = ++this.#lastId;
    const { promise, resolve, reject } = Promise.withResolvers<T>();
    this.#waiting.set(id, { method, resolve, reject });
    // As bytes: Node.js closes the pipe when too much text waits for it.
    this.#input.write(Buffer.from(`${JSON.stringify({ id, method, params, sessionId })}\0`));
    return promise;
  }

  close(): void {
    if (!this.#isOpen) return;
    this.#isOpen = false;
    this.#input.destroy();
    for (const { method, reject } of this.#waiting.values()) {
      reject(new BrowserGoneError(`${method}: the browser has ended`));
    }
    this.#waiting.clear();
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end);
      const text = Buffer.concat([...this.#partial, last]).toString();
      this.#partial = [];
      start = end + 1;
      this.#receive(JSON.parse(text) as Answer | BrowserEvent);
    }
    if (start < chunk.length) this.#partial.push(chunk.subarray(start));
  }

  #receive(message: Answer | BrowserEvent): void {
    if (!('id' in message)) {
      this.#onEvent(message);
      return;
    }
    const caller = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error) {
      caller?.reject(new Error(`${caller.method}: ${message.error.message}`));
    } else {
      caller?.resolve(message.result as never);
    }
  }
}
