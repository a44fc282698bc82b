import type { Events } from './events.ts';

/** A request that is answered once, later. */
export interface RequestMember<F extends AnyFunction> {
  readonly kind: 'request';
  readonly channel: string;
  /** The values of arguments that the page leaves out, by position. */
  readonly defaults: readonly unknown[];
  /** Only for the type checker. */
  readonly type?: F;
}

/** A request that blocks the page until it is answered. Only for what a page asks when it opens. */
export interface SyncRequestMember<F extends AnyFunction> {
  readonly kind: 'sync';
  readonly channel: string;
  readonly type?: F;
}

/** A message that nobody answers. */
export interface MessageMember<F extends AnyFunction> {
  readonly kind: 'message';
  readonly channel: string;
  readonly type?: F;
}

/** A subscription to one event of the back end. */
export interface EventMember<K extends keyof Events> {
  readonly kind: 'event';
  readonly channel: K;
}

/** A value or function that the page itself provides, in `window-api.ts`. */
export interface LocalMember<T> {
  readonly kind: 'local';
  readonly type?: T;
}

// oxlint-disable-next-line typescript/no-explicit-any -- a bound for function types
export type AnyFunction = (...args: any[]) => unknown;

export function request<F extends AnyFunction>(
  channel: string,
  defaults: readonly unknown[] = [],
): RequestMember<F> {
  return { kind: 'request', channel, defaults };
}

export function syncRequest<F extends AnyFunction>(channel: string): SyncRequestMember<F> {
  return { kind: 'sync', channel };
}

export function message<F extends AnyFunction>(channel: string): MessageMember<F> {
  return { kind: 'message', channel };
}

export function event<K extends keyof Events>(channel: K): EventMember<K> {
  return { kind: 'event', channel };
}

export function local<T>(): LocalMember<T> {
  return { kind: 'local' };
}

/** What the page sees of a member, or of a group of members. */
export type PageSide<M> =
  M extends RequestMember<infer F>
    ? // A function that returns a promise is taken unchanged, so that it keeps its type parameters.
      ReturnType<F> extends Promise<unknown>
      ? F
      : (...args: Parameters<F>) => Promise<Awaited<ReturnType<F>>>
    : M extends SyncRequestMember<infer F>
      ? F
      : M extends MessageMember<infer F>
        ? (...args: Parameters<F>) => void
        : M extends EventMember<infer K>
          ? (listener: (payload: Events[K]) => void) => () => void
          : M extends LocalMember<infer T>
            ? T
            : { readonly [K in keyof M]: PageSide<M[K]> };

/** The back end's functions for a group. Events and local members need none. */
export type Handlers<G, First extends unknown[] = []> = {
  [
    K in keyof G as G[K] extends { readonly kind: 'request' | 'sync' | 'message' } ? K : never
  ]?: HandlerOf<G[K], First>;
};

type HandlerOf<M, First extends unknown[]> =
  M extends RequestMember<infer F>
    ? (
        ...args: [...First, ...Parameters<F>]
      ) => Awaited<ReturnType<F>> | Promise<Awaited<ReturnType<F>>>
    : M extends SyncRequestMember<infer F>
      ? (...args: [...First, ...Parameters<F>]) => ReturnType<F>
      : M extends MessageMember<infer F>
        ? (...args: [...First, ...Parameters<F>]) => void | Promise<void>
        : never;
