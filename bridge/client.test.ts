/*
 * Runs the page's API against a back end that is a plain function in the same process. Calls go
 * through the real encoding into `openPage`, which records them decoded and returns what the given
 * function answers; `send` pushes answers and events the other way. The tests check both
 * directions: which channel and arguments leave the page, and which caller or listener gets what
 * arrives. Each test opens its own pages, so no subscriptions or pending requests carry over.
 */
import { expect, test } from 'vitest';
import { API } from './api.ts';
import { createApi, type BackMessage, type CallMessage, type Transport } from './client.ts';
import { decode, encode } from './wire.ts';

/**
 * Undefined leaves the call unanswered; the test can then answer later through `send`.
 */
type Answer = (call: CallMessage) => BackMessage | undefined;

/** A page whose back end is the given function. */
function openPage(answer: Answer = () => undefined) {
  const calls: CallMessage[] = [];
  // Does nothing until `createApi` registers its own listener through `onText`.
  let receive: (text: string) => void = () => {};
  const take = (text: string) => {
    const call = decode(text) as CallMessage;
    calls.push(call);
    const reply = answer(call);
    return reply && encode(reply);
  };
  const transport: Transport = {
    post(text) {
      const reply = take(text);
      // Delivered after `post` has returned, so a request is never answered while it is still
      // being sent.
      if (reply) queueMicrotask(() => receive(reply));
    },
    // A synchronous request needs a reply at once, so a test that makes one must pass an `answer`
    // that returns a message.
    postSync: (text) => take(text)!,
    onText: (listener) => {
      receive = listener;
    },
  };
  // Local members are looked up by their dotted path in the API, hence these keys.
  return {
    api: createApi(transport, { 'app.platform': 'linux', 'net.isOnline': () => false }),
    calls,
    send: (message: BackMessage) => receive(encode(message)),
  };
}

const downloaded = (version: string): BackMessage => ({
  type: 'event',
  channel: 'updater:downloaded',
  payload: { version },
});

test('events reach every listener in the order they were sent and subscribed', () => {
  const { api, send } = openPage();
  const seen: string[] = [];
  api.updater.onDownloaded(({ version }) => seen.push(`first ${version}`));
  api.updater.onDownloaded(({ version }) => seen.push(`second ${version}`));
  api.updater.onAutoDownloadStarted(() => seen.push('another event'));
  send(downloaded('1'));
  send(downloaded('2'));
  expect(seen).toEqual(['first 1', 'second 1', 'first 2', 'second 2']);
});

test('a function that was subscribed twice is called twice, and leaves one by one', () => {
  const { api, send } = openPage();
  let count = 0;
  const listener = () => count++;
  const endFirst = api.updater.onDownloaded(listener);
  const endSecond = api.updater.onDownloaded(listener);
  send(downloaded('1'));
  expect(count).toBe(2);
  endFirst();
  // Ending a subscription again must not remove the other one: the count goes from 2 to 3, not to
  // 4 and not staying at 2.
  endFirst();
  send(downloaded('2'));
  expect(count).toBe(3);
  endSecond();
  send(downloaded('3'));
  expect(count).toBe(3);
});

test('a listener can end subscriptions while an event arrives', () => {
  const { api, send } = openPage();
  const seen: string[] = [];
  api.updater.onDownloaded(() => {
    seen.push('first');
    // The event is already being handed out from a copy of the listeners that still holds the
    // second one, so it must be checked again before its turn.
    endSecond();
  });
  const endSecond = api.updater.onDownloaded(() => seen.push('second'));
  api.updater.onDownloaded(() => seen.push('third'));
  send(downloaded('1'));
  expect(seen).toEqual(['first', 'third']);
});

test('answers find their callers in any order', async () => {
  const { api, calls, send } = openPage();
  const version = api.app.getVersion();
  const running = api.game.getRunning();
  // Both calls are recorded by now, because a request is posted before its promise is returned.
  const [first, second] = calls.map((call) => call.id!);
  send({ type: 'answer', id: second!, value: ['a'] });
  send({ type: 'answer', id: first!, value: '4.0.0' });
  expect(await Promise.all([version, running])).toEqual(['4.0.0', ['a']]);
});

test('an answer to the page that was there before fits no request', async () => {
  const [former, page] = [openPage(), openPage()];
  void former.api.game.getRunning();
  const version = page.api.app.getVersion();
  // Each page counts from its own random id, so this id is not among the waiting ones and the
  // answer is dropped. With equal ids, `version` would resolve to ['a'].
  page.send({ type: 'answer', id: former.calls[0]!.id!, value: ['a'] });
  page.send({ type: 'answer', id: page.calls[0]!.id!, value: '4.0.0' });
  expect(await version).toBe('4.0.0');
});

test.each<[string, (page: ReturnType<typeof openPage>) => unknown, string, unknown[]]>([
  ['a left-out flag', (page) => page.api.instances.delete('a'), 'instances:delete', ['a', true]],
  [
    'a given flag',
    (page) => page.api.instances.delete('a', false),
    'instances:delete',
    ['a', false],
  ],
  [
    'a left-out path',
    (page) => page.api.instances.listFiles('a'),
    'instances:list-files',
    ['a', ''],
  ],
  ['left-out options', (page) => page.api.dialog.openFile(), 'dialog:open-file', [{}]],
  [
    'a field to remove',
    (page) => page.api.instances.update('a', { icon: undefined }),
    'instances:update',
    ['a', { icon: undefined }],
  ],
])('%s is sent as the back end expects it', (_name, call, channel, args) => {
  const page = openPage();
  void call(page);
  // The strict comparison tells `{ icon: undefined }` from `{}`, so a field set to undefined has
  // to survive the encoding. The id starts at random, so only its type is checked.
  expect(page.calls).toStrictEqual([{ id: expect.any(Number), channel, args }]);
});

test('an error arrives with its own message and code', async () => {
  const { api } = openPage(({ id }) => ({
    type: 'failure',
    id: id!,
    message: 'Instance not found: a',
    code: 'INSTANCE_NOT_FOUND',
  }));
  await expect(api.instances.update('a', {})).rejects.toMatchObject({
    message: 'Instance not found: a',
    code: 'INSTANCE_NOT_FOUND',
  });
});

test('a synchronous request answers or throws at once', () => {
  const idle = { phase: 'idle', percent: 0 };
  // Synchronous calls carry the id 0 and take their answer from the return value, not from the
  // waiting requests.
  const fine = openPage(() => ({ type: 'answer', id: 0, value: idle }));
  expect(fine.api.migration.getInitialStateSync()).toEqual(idle);
  const broken = openPage(() => ({ type: 'failure', id: 0, message: 'too early' }));
  expect(() => broken.api.migration.getInitialStateSync()).toThrow('too early');
});

test('a message asks for no answer', () => {
  const { api, calls } = openPage();
  expect(api.notifications.show({ event: 'game-release', title: '1.22' })).toBeUndefined();
  // Strict, so even an `id` that is present but undefined would fail.
  expect(calls).toStrictEqual([
    { channel: 'notifications:show', args: [{ event: 'game-release', title: '1.22' }] },
  ]);
});

test('local members need no back end', () => {
  const { api, calls } = openPage();
  expect(api.app.platform).toBe('linux');
  expect(api.net.isOnline()).toBe(false);
  expect(calls).toEqual([]);
});

test('every member has a channel of its own', () => {
  const channels = (members: object): string[] =>
    Object.values(members).flatMap((member: object) => {
      // A member has a `kind`; anything without one is a group, such as `skin.presets`, and is
      // searched in turn.
      if (!('kind' in member)) return channels(member);
      return 'channel' in member ? [member.channel as string] : [];
    });
  const all = channels(API);
  // Keeps each occurrence after the first: a, b, a gives a. A third use of the shared channel
  // would therefore fail too.
  const repeated = all.filter((channel, at) => all.indexOf(channel) !== at);
  // The one request that two members share.
  expect(repeated).toEqual([API.content.updates.checkModpack.channel]);
});
