import type { BackMessage, CallMessage } from '../../bridge/client.ts';
import type { Events } from '../../bridge/events.ts';
import type { Handlers } from '../../bridge/members.ts';
import { decode, encode } from '../../bridge/wire.ts';
import { errorCode, errorMessage } from '../base/errors.ts';
import { createLogger } from '../base/log.ts';
import { getPlatform } from '../platform/current.ts';
import type { PlatformWindow } from '../platform/platform.ts';

const log = createLogger('Bridge');

type Handler = (window: PlatformWindow, args: unknown[]) => unknown;

type Functions = Record<string, (...args: unknown[]) => unknown>;

const handlers = new Map<string, Handler>();

/** By channel: a function that returns what the channel's requests must wait for, if anything. */
const held = new Map<string, () => Promise<unknown> | undefined>();

/**
 * Answers requests of one group of `API`. The arguments come from a page, and nothing has checked
 * their types yet: each handler checks the values that it relies on.
 */
export function serve<G extends object>(group: G, answers: Handlers<G>): void {
  for (const [name, answer] of Object.entries(answers as Functions)) {
    handlers.set(channelOf(group, name), (_window, args) => answer(...args));
  }
}

/** Like `serve`, but each handler's first argument is the window that the request came from. */
export function serveWindow<G extends object>(
  group: G,
  answers: Handlers<G, [window: PlatformWindow]>,
): void {
  for (const [name, answer] of Object.entries(answers as Functions)) {
    handlers.set(channelOf(group, name), (window, args) => answer(window, ...args));
  }
}

/**
 * All requests that are served by now, except those of one group, first wait for the promise that
 * `until` returns, if it returns one.
 */
export function holdServed(
  until: () => Promise<unknown> | undefined,
  { except }: { except: object },
): void {
  for (const channel of handlers.keys()) held.set(channel, until);
  for (const name of Object.keys(except)) held.delete(channelOf(except, name));
}

function channelOf(group: object, name: string): string {
  return (group as Record<string, { channel: string }>)[name]!.channel;
}

export function isServed(channel: string): boolean {
  return handlers.has(channel);
}

export function broadcastToWindows<K extends keyof Events>(channel: K, payload: Events[K]): void {
  const windows = getPlatform().windows.list();
  if (windows.length === 0) return;
  const text = encode({ type: 'event', channel, payload } satisfies BackMessage);
  for (const window of windows) {
    // Games print a lot, and a page that runs unseen has no use for their output.
    if (window.isAwake || channel !== 'game:output') window.post(text);
  }
}

/** Connects the pages' requests with their handlers. */
export function connectBridge(): void {
  const { windows } = getPlatform();
  windows.onPost((window, text) => void answerPost(window, text));
  windows.onPostSync((window, text) => {
    const { channel, args } = decode(text) as CallMessage;
    try {
      return encode({ type: 'answer', id: 0, value: run(window, channel, args) });
    } catch (error) {
      return encode(failure(0, error));
    }
  });
}

async function answerPost(window: PlatformWindow, text: string): Promise<void> {
  const { id, channel, args } = decode(text) as CallMessage;
  try {
    const hold = held.get(channel)?.();
    if (hold) await hold;
    const value = await run(window, channel, args);
    if (id !== undefined) window.post(encode({ type: 'answer', id, value } satisfies BackMessage));
  } catch (error) {
    log.debug(`${channel} failed:`, errorMessage(error));
    if (id !== undefined) window.post(encode(failure(id, error)));
  }
}

function run(window: PlatformWindow, channel: string, args: unknown[]): unknown {
  const handler = handlers.get(channel);
  if (!handler) throw new Error(`"${channel}" is not available in this version`);
  return handler(window, args);
}

function failure(id: number, error: unknown): BackMessage {
  return { type: 'failure', id, message: textForPlayer(error), code: errorCode(error) };
}

/** Returns the error's message, but replaces that of a `TypeError`, which tells players nothing. */
function textForPlayer(error: unknown): string {
  if (!(error instanceof TypeError)) return errorMessage(error);
  log.error('A request ran into something unexpected:', error);
  return "Something unexpected happened. The launcher's log has the details.";
}
