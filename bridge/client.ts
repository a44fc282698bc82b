import { API, type Api } from './api.ts';
import type { AnyFunction } from './members.ts';
import { decode, encode } from './wire.ts';

/** The connection to the back end, which carries only texts. */
export interface Transport {
  post(text: string): void;
  /** Blocks the page. */
  postSync(text: string): string;
  onText(listener: (text: string) => void): void;
}

/** Page to back end. A call without an id is not answered. */
export interface CallMessage {
  id?: number;
  channel: string;
  args: unknown[];
}

/** Back end to page. */
export type BackMessage =
  | { type: 'answer'; id: number; value: unknown }
  | { type: 'failure'; id: number; message: string; code?: string }
  | { type: 'event'; channel: string; payload: unknown };

export class BackEndError extends Error {
  override name = 'BackEndError';
  readonly code: string | undefined;

  constructor(message: string, code: string | undefined) {
    super(message);
    this.code = code;
  }
}

type Listener = (payload: unknown) => void;

/** Makes the object that pages know as `window.api`. */
export function createApi(transport: Transport, locals: Record<string, unknown>): Api {
  const waiting = new Map<
    number,
    { resolve: (value: unknown) => void; reject: (error: Error) => void }
  >();
  const listeners = new Map<string, Set<{ call: Listener }>>();
  // A reloaded window still gets its former page's answers: a random first id keeps them apart from ours.
  let lastId = Math.floor(Math.random() * 2 ** 50);

  transport.onText((text) => {
    const message = decode(text) as BackMessage;
    if (message.type === 'event') {
      const all = listeners.get(message.channel) ?? new Set();
      // A listener may end its own or another subscription, or begin one.
      for (const listener of Array.from(all)) {
        if (!all.has(listener)) continue;
        try {
          listener.call(message.payload);
        } catch (error) {
          // One broken listener must not keep the event from the others.
          reportError(error);
        }
      }
      return;
    }
    const caller = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.type === 'answer') caller?.resolve(message.value);
    else caller?.reject(new BackEndError(message.message, message.code));
  });

  const call = (channel: string, args: unknown[]): Promise<unknown> =>
    new Promise((resolve, reject) => {
      const id = ++lastId;
      const text = encode({ id, channel, args } satisfies CallMessage);
      waiting.set(id, { resolve, reject });
      transport.post(text);
    });

  const callSync = (channel: string, args: unknown[]): unknown => {
    const answer = decode(
      transport.postSync(encode({ id: 0, channel, args } satisfies CallMessage)),
    ) as BackMessage;
    if (answer.type === 'answer') return answer.value;
    throw new BackEndError(
      answer.type === 'failure' ? answer.message : 'No answer',
      answer.type === 'failure' ? answer.code : undefined,
    );
  };

  const subscribe = (channel: string, listener: Listener): (() => void) => {
    // A record of its own for each subscription: the same function may be added twice.
    const entry = { call: listener };
    const all = listeners.get(channel) ?? new Set();
    listeners.set(channel, all.add(entry));
    return () => void all.delete(entry);
  };

  const build = (members: object, path: string): unknown =>
    Object.fromEntries(
      Object.entries(members).map(([name, member]: [string, unknown]) => {
        const at = path ? `${path}.${name}` : name;
        return [name, isMember(member) ? memberOf(member, at) : build(member as object, at)];
      }),
    );

  const memberOf = (member: AnyMember, path: string): unknown => {
    switch (member.kind) {
      case 'request':
        return (...args: unknown[]) => call(member.channel, withDefaults(args, member.defaults));
      case 'sync':
        return (...args: unknown[]) => callSync(member.channel, args);
      case 'message':
        return (...args: unknown[]) =>
          transport.post(encode({ channel: member.channel, args } satisfies CallMessage));
      case 'event':
        return (listener: Listener) => subscribe(member.channel, listener);
      case 'local':
        return locals[path];
    }
  };

  return build(API, '') as Api;
}

type AnyMember =
  | { kind: 'request'; channel: string; defaults: readonly unknown[]; type?: AnyFunction }
  | { kind: 'sync' | 'message' | 'event'; channel: string }
  | { kind: 'local' };

function isMember(value: unknown): value is AnyMember {
  return typeof (value as { kind?: unknown }).kind === 'string';
}

function withDefaults(args: unknown[], defaults: readonly unknown[]): unknown[] {
  const length = Math.max(args.length, defaults.length);
  return Array.from({ length }, (_, at) => (args[at] === undefined ? defaults[at] : args[at]));
}

function reportError(error: unknown): void {
  queueMicrotask(() => {
    throw error;
  });
}
