/*
 * Tests how the dialog store offers instances, installs a server's modpack and hands the join over
 * to `gameStore`. The back end is faked twice over: `fakeApi.answer` sets what requests return,
 * and `fakeApi.fire` sends the installation events that a waiting join depends on. Whether a join
 * took place is read from the recorded calls of `game.launchQuickplay`, after `fakeApi.settled()`
 * where a late call must be ruled out.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ServerModpackResult } from '../../../bridge/records/game-servers.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { navigationStore, navigateTo } from '../../base/routing/navigation-store.svelte.ts';
import { until } from '../../../tests/until.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleInstance, sampleProgress, sampleServer } from '../../base/testing/sample-records.ts';
import { press, show } from '../../base/testing/shown-components.ts';
import { installTargetStore } from '../../discover/install/install-target-store.svelte.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { gameStore } from '../../library/games/game-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { JoinServerDialogStore } from './join-server-dialog-store.svelte.ts';
import ServerEntrance from './ServerEntrance.svelte';

const server = sampleServer({
  version: { min: '1.20', max: '1.20.4' },
  modpack: { platform: 'modrinth', projectId: 'lanterns', name: 'Lantern Pack' },
});

/**
 * One instance is outside the server's range, one fits only by its version, and one fits by both
 * version and modpack.
 */
const instances = [
  sampleInstance({ id: 'too-new', minecraftVersion: '1.21' }),
  sampleInstance({ id: 'plain', minecraftVersion: '1.20.4' }),
  sampleInstance({
    id: 'pack',
    minecraftVersion: '1.20.1',
    modpackInfo: { projectId: 'lanterns', versionId: '1', source: 'modrinth' },
  }),
];

let store: JoinServerDialogStore;
let endings: (() => void)[];

beforeEach(async () => {
  fakeApi.answer({ instances: { initialize: () => instances } });
  await instancesStore.initialize();
  store = new JoinServerDialogStore();
  endings = [downloadsStore.initializeListeners()];
});
// Unlike `store`, these stores are shared by the tests, so downloads, running games or an open
// alert would carry over to the next one.
afterEach(() => {
  endings.forEach((end) => end());
  alertDialogStore.close();
  downloadsStore.instanceDownloads.clear();
  gameStore.runningInstances.clear();
});

/** As the back end says it before it answers the request for the installation. */
function begun(instanceId: string) {
  // Fired before the answer is returned, so the installation is already known when
  // `installAndJoin` calls `join`.
  fakeApi.fire('installation:progress', sampleProgress({ instanceId, phase: 'queued' }));
  return { instanceId, reason: null, message: null };
}

const offered = () => store.instanceOptions.map(({ id }) => id);

test('instances of the server’s modpack are offered first, then others that fit its version', () => {
  expect(offered()).toEqual([]);
  store.open(server);
  // "pack" also fits the version range with 1.20.1, but is listed once, since modpack matches are
  // taken out of the compatible ones.
  expect(offered()).toEqual(['pack', 'plain']);
  // Without a modpack, "pack" is merely compatible and falls back to its place in the list of
  // instances.
  store.open({ ...server, modpack: undefined });
  expect(offered()).toEqual(['plain', 'pack']);
});

test('a new instance for a server starts with the newest version that it takes', () => {
  show(ServerEntrance, { server: sampleServer({ version: { min: '1.8', max: '1.12.2' } }) });
  press('Create Instance');
  expect(installTargetStore.defaultMinecraftVersion).toBe('1.12.2');
});

test('the game joins the server once its modpack is installed, and only then', async () => {
  const completed = (instanceId: string) =>
    fakeApi.fire('installation:complete', {
      instanceId,
      instanceName: instanceId,
      kind: 'install',
    });
  // `isInstalled` says true throughout, so it is the running installation that holds the game back
  // here.
  fakeApi.answer({
    servers: { installModpack: () => begun('pack') },
    game: { isInstalled: () => ({ installed: true }), launchQuickplay: () => ({ success: true }) },
  });
  store.open(server);
  // Undefined means only that there was no failure: `installAndJoin` doesn't wait for the join.
  expect(await store.installAndJoin()).toBeUndefined();
  expect(store.opening).toBeUndefined();
  // The end of another instance's installation must not set off the join.
  completed('plain');
  await fakeApi.settled();
  expect(fakeApi.calls('game.launchQuickplay')).toEqual([]);
  completed('pack');
  // The second event must find no join left to carry out, or the game would be launched twice.
  completed('pack');
  await fakeApi.settled();
  const target = {
    type: 'multiplayer',
    identifier: 'play.hollow-pines.example:25570',
    name: 'Hollow Pines',
  };
  expect(fakeApi.calls('game.launchQuickplay')).toEqual([['pack', target]]);
});

test('a modpack that can not be installed keeps the dialog open', async () => {
  fakeApi.answer({
    servers: {
      // A null `instanceId` makes the store return the reason before it gets to `join`, which
      // would close the dialog.
      installModpack: () => ({ instanceId: null, reason: 'no-download', message: 'no file' }),
    },
  });
  store.open(server);
  expect(await store.installAndJoin()).toBe('no-download');
  expect(store.opening).toBeDefined();
});

test('a refused request for the server’s modpack is reported as a failure', async () => {
  // The store logs the error that it catches; this keeps it out of the test's output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const refuse = () => {
    throw new Error('Invalid server modpack request');
  };
  fakeApi.answer({ servers: { installModpack: refuse } });
  store.open(server);
  expect(await store.installAndJoin()).toBe('fetch-failed');
});

test('who closes the dialog while the modpack is asked for is not taken into a game', async () => {
  let answer: (result: ServerModpackResult) => void = () => {};
  fakeApi.answer({
    servers: { installModpack: () => new Promise((resolve) => (answer = resolve)) },
  });
  store.open(server);
  const installed = store.installAndJoin();
  // Gives the request time to reach the fake, which replaces `answer`. Called earlier, `answer`
  // would do nothing and `installed` would never settle.
  await new Promise((resolve) => setTimeout(resolve));
  // Each `open` makes a new object, so the pending request no longer matches the current opening.
  // It must neither join nor close this second dialog.
  store.open({ ...server, name: 'Another one' });
  answer({ instanceId: 'late', reason: null, message: null });
  expect(await installed).toBeUndefined();
  expect(store.server?.name).toBe('Another one');
  fakeApi.fire('installation:complete', { instanceId: 'late', instanceName: '', kind: 'install' });
  await fakeApi.settled();
  expect(fakeApi.calls('game.launchQuickplay')).toEqual([]);
});

test('a cancelled installation ends the wish to join, also for a later repair', async () => {
  const job = { instanceId: 'new', instanceName: 'New', kind: 'install' } as const;
  fakeApi.answer({
    servers: { installModpack: () => begun('new') },
  });
  store.open(server);
  await store.installAndJoin();
  fakeApi.fire('installation:error', {
    ...job,
    error: 'cancelled',
    installFailure: { reason: 'cancelled', retryable: false, detail: '' },
  });
  // The same instance is completed after all, as by a repair. The cancellation must already have
  // dropped the join.
  fakeApi.fire('installation:complete', job);
  await fakeApi.settled();
  expect(fakeApi.calls('game.launchQuickplay')).toEqual([]);
});

const joined = () => fakeApi.calls('game.launchQuickplay').map(([, target]) => target);
/** The game of an instance whose files are missing, until somebody says that they came. */
function lackFiles(instanceId = 'plain'): { arrive: () => void; fail: () => void } {
  const job = { instanceId, instanceName: 'Plain', kind: 'install' } as const;
  let isInstalled = false;
  type Result = { success: boolean; surfaced?: boolean };
  // Holds the open `install` requests. `answer` empties the list as it resolves them, so a retry
  // gets an answer of its own.
  const waiting: ((result: Result) => void)[] = [];
  const answer = (result: Result) => waiting.splice(0).forEach((resolve) => resolve(result));
  fakeApi.answer({
    game: {
      // Instances other than the given one count as installed, so "too-new" can start at once.
      isInstalled: (id) => ({ installed: isInstalled || id !== instanceId }),
      install: () => new Promise((resolve) => waiting.push(resolve)),
      launch: () => ({ success: true }),
      launchQuickplay: () => ({ success: true }),
    },
  });
  return {
    arrive() {
      // Set before the event, so that whoever asks again on hearing it finds the files in place.
      isInstalled = true;
      fakeApi.fire('installation:complete', job);
      answer({ success: true });
    },
    // `isInstalled` stays false here, so a retry has to install once more.
    fail() {
      const installFailure = { reason: 'offline', retryable: true, detail: '' } as const;
      fakeApi.fire('installation:error', { ...job, error: 'No way', installFailure });
      answer({ success: false, surfaced: true });
    },
  };
}

test.each([
  ['missing', 'plain'],
  ['being installed', 'plain'],
  ['being installed with a new modpack', 'new'],
])(
  'a game that is %s joins the server once it is installed, also after a retry',
  async (state, instanceId) => {
    const files = lackFiles(instanceId);
    // "missing" leaves it to `join` to ask for the installation; the other cases join one that is
    // already running. "new" is not among the instances, so its name comes from the modpack.
    if (state !== 'missing') begun(instanceId);
    navigateTo('servers');
    store.open(server);
    void store.join(instanceId);
    // If files are missing, the dialog closes only after `isInstalled` has answered, hence the
    // wait.
    await until(() => expect(store.opening).toBeUndefined());
    expect(navigationStore.page).toBe('library');
    files.fail();
    await fakeApi.settled();
    expect(joined()).toEqual([]);

    // Counted beforehand, since a case that was already being installed may not have made a
    // request of its own.
    const attempts = fakeApi.calls('game.install').length;
    alertDialogStore.action!.onClick();
    // `arrive` answers only requests that are already waiting, so the retry's request must be
    // there first.
    await until(() => expect(fakeApi.calls('game.install')).toHaveLength(attempts + 1));
    files.arrive();
    await fakeApi.settled();
    expect(joined()).toMatchObject([{ name: server.name }]);
  },
);

// Both cases leave the first join pending on "plain". The first replaces it with a join to another
// server on the same instance, the second launches a different game and expects no join.
test.each([
  [
    'another server',
    () => {
      store.open({ ...server, name: 'Another one' });
      void store.join('plain');
    },
    ['Another one'],
  ],
  ['another game', () => void gameStore.launchGame('too-new', 'New'), []],
])('going on to %s during an installation cancels the join', async (_, goOn, expected) => {
  const files = lackFiles();
  begun('plain');
  store.open(server);
  void store.join('plain');
  // No wait is needed: with an installation under way, the dialog closes during the call itself.
  expect(store.opening).toBeUndefined();
  goOn();
  files.arrive();
  await fakeApi.settled();
  // The lengths must match too, so a join to the first server would fail the test.
  expect(joined()).toMatchObject(expected.map((name) => ({ name })));
});
