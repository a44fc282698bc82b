/*
 * Checks how the game store launches, installs, repairs and records games, driven from two sides:
 * calls on the store, and events fired through a fake back end. Each test gets a new store with
 * its listeners running, while the stores for alerts, crashes and downloads are shared and are
 * emptied afterwards. Timers and the date are faked, so that waits such as the 2 seconds before a
 * crash without a report is shown pass at once. What the store did is read from its records, from
 * those shared stores and from the calls the fake has noted.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { GameStateChanged, LaunchResult } from '../../../bridge/records/game.ts';
import { until } from '../../../tests/until.ts';
import { authStore } from '../../accounts/signin/auth-store.svelte.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleProgress } from '../../base/testing/sample-records.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import { crashDialogStore } from '../crashes/crash-dialog-store.svelte.ts';
import { downloadsStore } from '../downloads/downloads-store.svelte.ts';
import { GameStore } from './game-store.svelte.ts';

let store: GameStore;
let stop: () => void;

beforeEach(() => {
  // The date must move along with the timers, since the crash announcer compares times to suppress
  // repeats. Everything else that could be faked, such as `setInterval`, stays real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  fakeApi.answer({ game: { isInstalled: () => ({ installed: true }) } });
  store = new GameStore();
  stop = store.initializeListeners();
});

afterEach(() => {
  stop();
  vi.useRealTimers();
  vi.restoreAllMocks();
  alertDialogStore.close();
  crashDialogStore.close();
  downloadsStore.instanceDownloads.clear();
});

/**
 * Events are about `meadow` unless `change` names another instance, because it is spread last.
 */
const state = (change: Partial<GameStateChanged> & Pick<GameStateChanged, 'state'>) =>
  fakeApi.fire('game:state-changed', { instanceId: 'meadow', ...change });

/**
 * A report with Windows line ends and a second exception below the head. The description and error
 * expected later thus also show that no carriage return is kept and that the first exception wins.
 */
const report = () =>
  fakeApi.fire('crash:report-detected', {
    instanceId: 'meadow',
    instanceName: 'Meadow',
    filename: 'crash-1.txt',
    fullPath: '/crash-1.txt',
    detectedAt: 0,
    content: [
      '---- Minecraft Crash Report ----',
      'Description: Ticking entity',
      '',
      'java.lang.IllegalStateException: No such block',
      '\tat a.b.C(D.java:1)',
      '-- Head Details --',
      'java.lang.Error: another',
    ].join('\r\n'),
  });

const record = () => store.runningInstances.get('meadow');

test('two quick presses launch once', async () => {
  fakeApi.answer({ game: { launch: () => ({ success: true }) } });
  const answers = await Promise.all([
    store.launchGame('meadow', 'Meadow'),
    store.launchGame('meadow', 'Meadow'),
  ]);
  // The second call comes before the first has finished and is refused. No event is fired here, so
  // the `preparing` record is the store's own work.
  expect(answers).toEqual([true, false]);
  expect(fakeApi.calls('game.launch')).toHaveLength(1);
  expect(record()).toMatchObject({ state: 'preparing', instanceName: 'Meadow' });
});

test('a missing game is installed first, and nothing starts when that fails', async () => {
  const installed = { value: false };
  fakeApi.answer({
    game: {
      isInstalled: () => ({ installed: installed.value }),
      install: () => ({ success: installed.value, error: 'Failed to resolve version' }),
      launch: () => ({ success: true }),
    },
  });
  // The failed installation must leave nothing behind: no download entry, and no mark that would
  // keep the player from launching again.
  expect(await store.launchGame('meadow', 'Meadow')).toBe(false);
  expect(alertDialogStore.message).toBe('Failed to resolve version');
  expect(downloadsStore.instanceDownloads.size).toBe(0);
  expect(fakeApi.calls('game.launch')).toEqual([]);
  expect(store.canStartLaunch('meadow')).toBe(true);

  fakeApi.setOnline(false);
  expect(await store.launchGame('meadow', 'Meadow')).toBe(false);
  // Offline, the alert speaks of the connection instead of repeating the back end's error.
  expect(alertDialogStore.message).toContain('Check your internet connection');
  fakeApi.setOnline(true);
});

test('"Retry" installs again, though an older version may be there to play', async () => {
  let installed = false;
  let retry: (() => void) | undefined;
  fakeApi.answer({
    game: {
      isInstalled: () => ({ installed }),
      install() {
        installed = true;
        // Taken while the installation runs, as the download's entry holds it then. By the time it
        // is called, `isInstalled` says yes, so a retry that checked first would never install.
        retry = downloadsStore.getInstanceDownload('meadow')?.retry;
        return { success: false, surfaced: true };
      },
    },
  });
  expect(await store.launchGame('meadow', 'Meadow')).toBe(false);
  retry?.();
  await until(() => expect(fakeApi.calls('game.install')).toHaveLength(2));
});

test.each([
  ['had to be installed first', false],
  ['was being installed already', true],
])('a game that %s doesn’t start if another one was started meanwhile', async (_, isUnderWay) => {
  // The downloads store needs its own listeners here, as it has to learn of the running
  // installation from the fired events.
  const stopDownloads = downloadsStore.initializeListeners();
  fakeApi.answer({
    game: {
      isInstalled: () => ({ installed: false }),
      install: () => ({ success: true, isOvertaken: true }),
      launch: () => ({ success: true }),
    },
  });
  const job = { instanceId: 'meadow', instanceName: 'Meadow', kind: 'install' } as const;
  if (isUnderWay) fakeApi.fire('installation:progress', sampleProgress(job));
  const launched = store.launchOnceInstalled('meadow', 'Meadow');
  // The promise is awaited only after this event, because a launch that finds an installation
  // under way waits for its end. It then still asks `install`, with `isUnderWay`, and learns from
  // the answer that another game has overtaken it.
  if (isUnderWay) fakeApi.fire('installation:complete', job);
  expect(await launched).toBe(false);
  expect(fakeApi.calls('game.install')).toMatchObject([
    ['meadow', isUnderWay ? { isUnderWay } : {}],
  ]);
  expect(fakeApi.calls('game.launch')).toEqual([]);
  stopDownloads();
});

test.each<[LaunchResult & { success: false }, string, action?: string]>([
  [{ success: false, code: 'LAUNCH_NO_SPACE', error: 'ENOSPC' }, 'There is not enough'],
  [{ success: false, code: 'DOWNLOAD_INCOMPLETE', error: '3 files missing' }, '3 files', 'Repair'],
  [
    { success: false, code: 'VERSION_NOT_RESOLVED', error: '' },
    'Your worlds are still there',
    'Repair',
  ],
  [{ success: false, code: 'INSTANCE_FOLDER_MISSING', error: '' }, 'folder is gone', 'Repair'],
  [{ success: false, code: 'ACCOUNT_NOT_FOUND', error: 'Refused' }, 'Refused', 'Sign in again'],
  [{ success: false, code: 'INSTALL_IN_PROGRESS', error: '' }, 'still being installed'],
  [{ success: false, code: 'COPY_BROKEN_OFF', error: '' }, 'worlds or mods may be missing'],
  [{ success: false, code: 'ROSETTA_MISSING', error: '' }, 'needs Rosetta'],
  [{ success: false, error: '' }, 'The game could not be started'],
])('a refused launch is told once: %o', async (answer, message, action) => {
  fakeApi.answer({
    game: {
      launch: () => {
        // The refusal is seen twice, as a crash event and as the answer. Only the answer may be
        // told, so the crash waiting to be shown has to be withdrawn.
        state({ state: 'crashed', exitCode: -1, crashHint: answer.error });
        return answer;
      },
    },
  });
  expect(await store.launchGame('meadow', 'Meadow')).toBe(false);
  expect(alertDialogStore.message).toContain(message);
  expect(alertDialogStore.action?.label).toBe(action);
  expect(record()).toBeUndefined();
  vi.advanceTimersByTime(10_000);
  expect(crashDialogStore.isOpen).toBe(false);
});

test('when a launch is refused because the game runs, that game is shown', async () => {
  fakeApi.answer({
    game: {
      launch: () => ({ success: false, code: 'INSTANCE_ALREADY_RUNNING', error: 'It runs' }),
      // The log can only have come from this session, as no output is fired.
      getSession: () => ({ state: 'running', lines: ['hello'] }),
    },
  });
  expect(await store.launchGame('meadow', 'Meadow')).toBe(false);
  expect(record()).toMatchObject({ state: 'running', logBuffer: ['hello'] });
});

test('a game that runs is not repaired, and the player learns why', async () => {
  await store.launchGame('meadow', 'Meadow');
  expect(await store.repairInstance('meadow', 'Meadow')).toBe(false);
  expect(fakeApi.calls('game.repair')).toEqual([]);
  expect(alertDialogStore.message).toContain('The game is running');
});

test('who wants to play while content is being installed learns what is in the way', async () => {
  fakeApi.answer({ game: { isInstalled: () => ({ installed: false }) } });
  // Unlike a running `install`, which a launch waits for, `content` wouldn't bring the game's
  // files, so the launch is refused at once.
  downloadsStore.setInstanceDownloadName('meadow', 'Lanterns', undefined, { kind: 'content' });
  expect(await store.launchGame('meadow', 'Meadow')).toBe(false);
  expect(fakeApi.calls('game.install')).toEqual([]);
  expect(alertDialogStore.message).toContain('Something else is still being installed');
});

test('if the check for the game’s files fails, so does the launch', async () => {
  fakeApi.answer({
    game: {
      isInstalled: () => {
        throw new Error('disk gone');
      },
    },
  });
  expect(await store.launchGame('meadow', 'Meadow')).toBe(false);
  expect(alertDialogStore.details).toBe('disk gone');
});

test('a game isn’t installed anew when nobody can tell whether it is there', async () => {
  // The answer lacks `installed`, which is not the same as false: only a clear no leads to an
  // installation.
  fakeApi.answer({
    game: { isInstalled: () => ({ reason: 'Unknown' }), launch: () => ({ success: true }) },
  });
  expect(await store.launchGame('meadow', 'Meadow')).toBe(true);
  expect(fakeApi.calls('game.install')).toEqual([]);
});

test('a record follows its game: state, output, end', () => {
  // While a game is prepared, the hint tells the current step; it has to go once the game runs.
  state({ state: 'preparing', crashHint: 'Verifying runtime' });
  fakeApi.fire('game:output', { instanceId: 'meadow', lines: ['one', 'two'], timestamp: 0 });
  fakeApi.fire('game:output', { instanceId: 'other', lines: ['lost'], timestamp: 0 });
  state({ state: 'running' });
  expect(record()).toMatchObject({ state: 'running', logBuffer: ['one', 'two'] });
  expect(record()?.crashHint).toBeUndefined();
  expect(store.runningInstances.size).toBe(1);

  vi.advanceTimersByTime(90_400);
  state({ state: 'stopped', exitCode: 0 });
  expect(record()).toMatchObject({ state: 'stopped', exitCode: 0, logBuffer: ['one', 'two'] });
  expect(fakeApi.calls('analytics.track')).toContainEqual(['game_stopped', { play_time_sec: 90 }]);

  state({ state: 'scanning' });
  expect(record()).toMatchObject({ state: 'scanning', logBuffer: [] });
});

test.each<[string, () => void, string | undefined]>([
  ['report first', () => (report(), state({ state: 'crashed', exitCode: 1 })), 'crash-1.txt'],
  ['end first', () => (state({ state: 'crashed', exitCode: 1 }), report()), 'crash-1.txt'],
  ['no report', () => state({ state: 'crashed', exitCode: 1 }), undefined],
])('a crash is shown once: %s', (_, crash, filename) => {
  state({ state: 'running' });
  crash();
  // With a report, the dialog is there at once: the end releases a waiting report, and a report
  // that follows the end needs no wait. Without one, the exit waits 2 seconds in case a report
  // still turns up.
  expect(crashDialogStore.isOpen).toBe(filename !== undefined);
  vi.advanceTimersByTime(2000);
  expect(crashDialogStore.isOpen).toBe(true);
  // A record made by an event has only the id for a name, hence `meadow`; a report brings the real
  // one. The exit code is there even if the report came first, because it is read when the dialog
  // is shown.
  expect(crashDialogStore.data).toEqual({
    instanceId: 'meadow',
    instanceName: 'meadow',
    exitCode: 1,
    ...(filename && {
      filename,
      instanceName: 'Meadow',
      description: 'Ticking entity',
      error: 'java.lang.IllegalStateException: No such block',
    }),
  });

  crashDialogStore.close();
  report();
  // No more than 14 seconds have passed since the crash was shown, so the 15 seconds of
  // suppression still hold. The next crash is shown nevertheless, because a new run clears that
  // time.
  vi.advanceTimersByTime(12_000);
  expect(crashDialogStore.isOpen).toBe(false);

  // A player who tries again at once sees the next crash, too.
  state({ state: 'running' });
  state({ state: 'crashed', exitCode: 1 });
  vi.advanceTimersByTime(2000);
  expect(crashDialogStore.isOpen).toBe(true);
});

test('whoever plays again at once is told of the next crash only', () => {
  state({ state: 'running' });
  state({ state: 'crashed', exitCode: 1 });
  vi.advanceTimersByTime(1000);
  // The first crash has waited 1 of its 2 seconds; the new run cancels it.
  state({ state: 'running' });
  vi.advanceTimersByTime(5000);
  expect(crashDialogStore.isOpen).toBe(false);

  state({ state: 'crashed', exitCode: 2 });
  vi.advanceTimersByTime(2000);
  expect(crashDialogStore.data?.exitCode).toBe(2);
});

test('five ended runs are kept, and those on screen besides', async () => {
  await store.openConsole('run-0');
  for (let run = 0; run < 8; run++) {
    vi.advanceTimersByTime(1000);
    for (const next of ['running', 'stopped'] as const) {
      state({ instanceId: `run-${run}`, state: next });
    }
  }
  // The last five to end are runs 3 to 7. Run 0 is older but its console is open, so only 1 and 2
  // are dropped.
  expect([...store.runningInstances.keys()]).toEqual([
    'run-0',
    'run-3',
    'run-4',
    'run-5',
    'run-6',
    'run-7',
  ]);
});

test('a game that ran before the window opened is taken over, with its time', async () => {
  fakeApi.answer({
    game: {
      getRunning: () => ['meadow'],
      getSession: () => ({ state: 'running', lines: ['kept'], startTime: 7 }),
    },
  });
  // Running games are looked up when the listeners start, so this has to follow the answers above.
  stop = store.initializeListeners();
  const run = { state: 'running', logBuffer: ['kept'], startTime: 7 };
  await until(() => expect(record()).toMatchObject(run));
});

test('a run that ended before the window opened keeps its console, if it has printed', async () => {
  const ends = { meadow: ['last words'], silent: [] };
  fakeApi.answer({
    game: {
      getSession: (id) => ({ state: 'crashed', lines: ends[id as keyof typeof ends] }),
    },
  });
  state({ state: 'crashed', exitCode: 1 });
  // `silent` printed nothing, so no record is made for it. For `meadow`, recalling the run must
  // not cancel the crash that is waiting to be shown.
  for (const id of Object.keys(ends)) await store.recallRun(id);
  expect([...store.runningInstances.keys()]).toEqual(['meadow']);
  expect(record()).toMatchObject({ state: 'crashed', logBuffer: ['last words'] });
  // The crash is still told.
  vi.advanceTimersByTime(2000);
  expect(crashDialogStore.data?.instanceId).toBe('meadow');
});

test('a crash that no window has seen is shown when one opens', async () => {
  const findings = [{ id: 'out_of_memory' as const, actions: [] }];
  fakeApi.answer({
    game: {
      takeUnseenCrashes: () => ['meadow'],
      getSession: () => ({ state: 'crashed', lines: ['last words'], exitCode: 1, findings }),
    },
  });
  // Nothing fires a crash event here: the store asks for unseen crashes at its start and takes the
  // exit code and findings from the session.
  stop = store.initializeListeners();
  await until(() => expect(record()).toMatchObject({ findings, logBuffer: ['last words'] }));
  vi.advanceTimersByTime(2000);
  expect(crashDialogStore.data).toMatchObject({ instanceId: 'meadow', exitCode: 1 });
});

test('mods that were removed before a launch are told of until the player has seen it', async () => {
  const removed = [
    { path: '/mods/evil.jar', filename: 'evil.jar', reason: 'malicious-hash' as const },
    { path: '/mods/cape.jar', filename: 'cape.jar', reason: 'incompatible-name' as const },
  ];
  // `splice` hands the list over and empties it, so asking again brings no second toast.
  fakeApi.answer({ game: { takeRemovedMods: () => removed.splice(0) } });
  fakeApi.fire('game:mods-removed', {});
  await until(() => expect(toastStore.items).toHaveLength(2));
  vi.advanceTimersByTime(3_600_000);
  expect(toastStore.items.map(({ title, body }) => [title, body])).toEqual([
    ['Removed malicious mods', 'evil.jar'],
    ['Removed incompatible mods', 'cape.jar'],
  ]);
});

test('a game that a shortcut could not start is installed and started, and no crash is shown', async () => {
  let installed = false;
  fakeApi.answer({
    game: {
      takeFailedStarts: () => [{ instanceId: 'meadow', instanceName: 'Meadow' }],
      isInstalled: () => ({ installed }),
      // The assignment also makes `isInstalled` say yes from now on.
      install: () => ({ success: (installed = true) }),
      launch: () => ({ success: true }),
    },
  });
  state({ state: 'preparing' });
  state({ state: 'crashed', exitCode: -1 });
  fakeApi.fire('game:failed-start', {});
  // The event alone fetches nothing: the failed starts are taken only once `authStore` is
  // initialized.
  expect(fakeApi.calls('game.takeFailedStarts')).toEqual([]);
  await authStore.initialize();
  await until(() => expect(fakeApi.calls('game.launch')).toEqual([['meadow']]));
  expect(fakeApi.calls('game.install')).toHaveLength(1);
  vi.advanceTimersByTime(2000);
  expect(crashDialogStore.isOpen).toBe(false);
});

test('a launch that failed when its page was gone is told here, and not tried again', async () => {
  // With a `failure`, the launch was already refused, so it is told instead of repeated. The alert
  // puts the instance's name in front.
  const failure = { success: false, code: 'LAUNCH_NO_SPACE', error: 'ENOSPC' } as const;
  const start = { instanceId: 'meadow', instanceName: 'Meadow', failure };
  fakeApi.answer({ game: { takeFailedStarts: () => [start] } });
  await authStore.initialize();
  fakeApi.fire('game:failed-start', {});
  await until(() => expect(alertDialogStore.message).toMatch(/^Meadow: There is not enough/));
  expect(fakeApi.calls('game.launch')).toEqual([]);
});

test.each([
  [
    'has failed',
    () =>
      fakeApi.fire('installation:error', {
        instanceId: 'meadow',
        instanceName: 'Meadow',
        kind: 'install',
        error: 'Failed',
      }),
  ],
  [
    'was taken out of the queue',
    () => {
      const progress = { instanceId: 'meadow', phase: 'cancelled', queuePosition: 0 } as const;
      fakeApi.fire('installation:progress', sampleProgress(progress));
    },
  ],
])('after an installation that %s, instances without files are checked again', async (_, end) => {
  const stopDownloads = downloadsStore.initializeListeners();
  fakeApi.answer({ game: { isInstalled: (id) => ({ installed: id === 'whole' }) } });
  // These are calls 1 to 3. Afterwards, only the two without files are asked for again, though the
  // event names `meadow` alone, and though the clock hasn't moved past the half minute for which
  // an answer is kept.
  for (const id of ['meadow', 'whole', 'other']) await store.checkInstallation(id);
  fakeApi.answer({ game: { isInstalled: () => ({ installed: true }) } });
  end();
  await until(() => expect(store.getInstallation('other')?.installed).toBe(true));
  const askedAgain = fakeApi.calls('game.isInstalled').slice(3);
  expect(new Set(askedAgain.flat())).toEqual(new Set(['meadow', 'other']));
  stopDownloads();
});

test('whether a game is installed is asked only once in half a minute', async () => {
  await store.checkInstallation('meadow');
  vi.advanceTimersByTime(29_000);
  await store.checkInstallation('meadow');
  expect(fakeApi.calls('game.isInstalled')).toHaveLength(1);
  // Forced, this is the second call, at 29 seconds. The third comes at 59, exactly 30 seconds
  // after it, so an answer of that age counts as old.
  await store.checkInstallation('meadow', { force: true });
  vi.advanceTimersByTime(30_000);
  await store.checkInstallation('meadow');
  expect(fakeApi.calls('game.isInstalled')).toHaveLength(3);
});
