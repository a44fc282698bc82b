import { API, type Api } from '../../../bridge/api.ts';
import { createApi, type BackMessage, type CallMessage } from '../../../bridge/client.ts';
import type { Events } from '../../../bridge/events.ts';
import type { Handlers } from '../../../bridge/members.ts';
import type { PlatformName } from '../../../bridge/records/system.ts';
import { decode, encode } from '../../../bridge/wire.ts';
import { sampleAnswers } from './sample-answers.ts';

/** Functions that answer some of the requests, in the same groups as in `API`. */
export type Answers<Group = typeof API> = Handlers<Group> & {
  [Name in keyof Group as Group[Name] extends { readonly kind: string } ? never : Name]?: Answers<
    Group[Name]
  >;
};

type Answer = (...args: unknown[]) => unknown;

/**
 * A stand-in for the back end, inside the page. Pages reach it through the real client, so all data
 * is encoded and decoded as usual. Every request has an answer from the start; a test replaces
 * only the answers that matter to it.
 *
 *     fakeApi.answer({ game: { launch: () => ({ success: true }) } });
 *     fakeApi.fire('game:state-changed', { instanceId: 'a', state: 'running' });
 *     expect(fakeApi.calls('game.launch')).toEqual([['a']]);
 */
class FakeApi {
  #answers: Answers = {};
  #calls: { path: string; args: unknown[] }[] = [];
  #send: (text: string) => void = () => {};
  #pending = 0;
  #isOnline = true;
  #onlineListeners = new Set<(online: boolean) => void>();

  readonly api: Api = createApi(
    {
      post: (text) => void this.#receive(decode(text) as CallMessage),
      postSync: (text) => {
        const { channel, args } = decode(text) as CallMessage;
        const value = this.#run(channel, args);
        return encode({ type: 'answer', id: 0, value } satisfies BackMessage);
      },
      onText: (listener) => (this.#send = listener),
    },
    {
      'app.platform': 'linux',
      'net.isOnline': () => this.#isOnline,
      'net.onStatusChange': (listener: (online: boolean) => void) => {
        this.#onlineListeners.add(listener);
        return () => void this.#onlineListeners.delete(listener);
      },
      'utils.getPathForFile': (file: File) => Promise.resolve(`/home/alex/Downloads/${file.name}`),
    },
  );

  /** Replaces answers. If an answer throws, its request fails. */
  answer(answers: Answers): void {
    this.#answers = merge(this.#answers, answers) as Answers;
  }

  fire<K extends keyof Events>(channel: K, payload: Events[K]): void {
    this.#send(encode({ type: 'event', channel, payload } satisfies BackMessage));
  }

  /** Returns the arguments of all calls so far of the member `path`, such as "instances.create". */
  calls(path: string): unknown[][] {
    return this.#calls.filter((call) => call.path === path).map((call) => call.args);
  }

  /** Resolves once every request is answered, also those that the page sends after an answer. */
  async settled(): Promise<void> {
    do await new Promise((resolve) => setTimeout(resolve));
    while (this.#pending > 0);
  }

  setOnline(online: boolean): void {
    this.#isOnline = online;
    for (const listener of this.#onlineListeners) listener(online);
    window.dispatchEvent(new Event(online ? 'online' : 'offline'));
  }

  /** Code that has read the platform already, such as a store, keeps the old value. */
  setPlatform(platform: PlatformName): void {
    (this.api.app as { platform: PlatformName }).platform = platform;
  }

  /** Brings the sample answers back, and forgets all calls. */
  reset(): void {
    this.#answers = {};
    this.#calls = [];
  }

  async #receive({ id, channel, args }: CallMessage): Promise<void> {
    this.#pending++;
    let message: BackMessage;
    try {
      message = { type: 'answer', id: id ?? 0, value: await this.#run(channel, args) };
    } catch (error) {
      const { code } = error as { code?: string };
      message = { type: 'failure', id: id ?? 0, message: (error as Error).message, code };
    }
    this.#pending--;
    if (id !== undefined) this.#send(encode(message));
  }

  #run(channel: string, args: unknown[]): unknown {
    const paths = PATHS.get(channel) ?? [];
    for (const path of paths) this.#calls.push({ path, args });
    const answer = find(this.#answers, paths) ?? find(sampleAnswers, paths);
    if (!answer) throw new Error(`"${channel}" has no answer`);
    return answer(...args);
  }
}

/** For each channel, the paths of the members that use it, such as "game.launch". */
const PATHS = new Map<string, string[]>();
collectPaths(API, '');

function collectPaths(group: object, prefix: string): void {
  for (const [name, member] of Object.entries(group) as [string, { channel?: string }][]) {
    const path = prefix + name;
    if (!('kind' in member)) collectPaths(member, `${path}.`);
    else if (member.channel) {
      PATHS.set(member.channel, [...(PATHS.get(member.channel) ?? []), path]);
    }
  }
}

function find(answers: Answers, paths: string[]): Answer | undefined {
  for (const path of paths) {
    const answer = path
      .split('.')
      .reduce<unknown>((group, name) => (group as Record<string, unknown>)?.[name], answers);
    if (answer) return answer as Answer;
  }
  return undefined;
}

function merge(old: unknown, added: unknown): unknown {
  if (typeof added !== 'object' || added === null) return added;
  const merged = { ...(old as Record<string, unknown>) };
  for (const [name, value] of Object.entries(added)) merged[name] = merge(merged[name], value);
  return merged;
}

export const fakeApi = new FakeApi();

Object.defineProperty(window, 'api', { value: fakeApi.api, configurable: true });
