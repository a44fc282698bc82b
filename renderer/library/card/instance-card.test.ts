/*
 * Shows the real card component on the shared stores and checks what its buttons, rings and texts
 * say as events arrive. The back end is replaced by fakeApi: a test sets answers before it shows
 * the card, then fires events at the listeners of the stores and reads the page. Time is faked, so
 * a change becomes visible only after timers have been advanced and Svelte has flushed its
 * updates. The stores outlive a test, which is why their maps are emptied after each one.
 */
import { flushSync } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { GameSessionState } from '../../../bridge/records/game.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import {
  sampleInstance,
  sampleProgress,
  sampleProjectVersion,
} from '../../base/testing/sample-records.ts';
import { findButton, press, show } from '../../base/testing/shown-components.ts';
import { contentUpdatesStore } from '../../discover/content-updates-store.svelte.ts';
import { downloadsStore } from '../downloads/downloads-store.svelte.ts';
import { gameStore } from '../games/game-store.svelte.ts';
import { instancesStore } from '../instances/instances-store.svelte.ts';
import InstanceCard from './InstanceCard.svelte';

// The listeners are attached once for the whole file, because the card reads these shared stores
// and not ones made for each test.
gameStore.initializeListeners();
downloadsStore.initializeListeners();

const meadow = sampleInstance();
let asked: string[];

beforeEach(() => {
  vi.useFakeTimers();
  asked = [];
});
// The maps belong to stores that the tests share. An entry left behind, such as a running game for
// the one sample id, would decide which buttons the next test sees.
afterEach(() => {
  gameStore.runningInstances.clear();
  gameStore.installationStatusCache.clear();
  downloadsStore.instanceDownloads.clear();
  contentUpdatesStore.modpackUpdates.clear();
  vi.useRealTimers();
});

/**
 * Puts a card on the page and focuses it, as most tests need its full set of buttons. Each
 * callback adds its own word to `asked`, so the order and number of calls can be compared in one
 * list.
 */
async function showCard(instance: InstanceRecord = meadow): Promise<void> {
  const note = (what: string) => () => void asked.push(what);
  show(InstanceCard, {
    instance,
    onPlay: note('play'),
    onViewDetails: note('details'),
    onContextMenu: note('menu'),
  });
  await pass(200);
  // The event must bubble, since it is dispatched by hand and handlers of focusin may sit on an
  // element further up.
  card().dispatchEvent(new FocusEvent('focusin', { bubbles: true }));
  flushSync();
}

/**
 * The async form also lets promises settle between timers, so an answer of the fake back end has
 * arrived before the page is read. pass(0) is used for that alone.
 */
async function pass(ms: number): Promise<void> {
  await vi.advanceTimersByTimeAsync(ms);
  flushSync();
}

const card = () => document.querySelector<HTMLElement>('[data-card]')!;
const actions = () => document.querySelector('[data-actions]')!.textContent.trim();

const game = (state: GameSessionState) =>
  fakeApi.fire('game:state-changed', { instanceId: meadow.id, state });

/**
 * Reports progress for the sample instance. A fraction is rounded for display: 42.4 is read as 42%
 * in the first test.
 */
function install(overallPercentage: number): void {
  const progress = {
    instanceId: meadow.id,
    phase: 'downloading_assets',
    overallPercentage,
  } as const;
  fakeApi.fire('installation:progress', sampleProgress(progress));
  flushSync();
}

// Stacks the three states instead of testing them apart: files are missing, then an installation
// starts at 42%, then the game runs on top of it. Stopping the game uncovers "Play Now", which
// stays disabled because the download row is still active, and "Console" remains for the log.
test('the buttons follow the running game first, then an installation, then missing files', async () => {
  fakeApi.answer({ game: { isInstalled: () => ({ installed: false }) } });
  await showCard();
  expect(actions()).toBe('Install');
  install(42.4);
  expect(actions()).toMatch(/Downloading\s+42%/);
  game('running');
  flushSync();
  expect(actions()).toBe('Console');
  expect(findButton('Stop')).toBeDefined();
  game('stopped');
  flushSync();
  expect(actions()).toBe('Play Now');
  expect(findButton('Console')).toBeDefined();

  // The installation still goes on.
  expect(findButton('Play Now')!.disabled).toBe(true);
});

// The same button leads to two requests: a custom instance is repaired, one that follows the
// latest release is installed. Both get the instance's id as their sole argument.
test.each([
  ['custom', 'game.repair'],
  ['latest-release', 'game.install'],
] as const)('"Install" of an instance of the type %s requests %s', async (type, request) => {
  fakeApi.answer({ game: { isInstalled: () => ({ installed: false }) } });
  await showCard(sampleInstance({ type }));
  press('Install');
  expect(fakeApi.calls(request)).toEqual([['meadow']]);
  // Lets the answer to the request arrive before the cleanup empties the stores.
  await pass(0);
});

// Doesn't use showCard, because that would focus the card. The version here is still the
// placeholder "latest-release", which must not reach the page as text.
test('"Install" is shown without pointing at the card, and the version only once it is known', async () => {
  fakeApi.answer({ game: { isInstalled: () => ({ installed: false }) } });
  show(InstanceCard, {
    instance: sampleInstance({ type: 'latest-release', minecraftVersion: 'latest-release' }),
    onPlay: () => {},
    onViewDetails: () => {},
    onContextMenu: () => {},
  });
  await pass(200);
  expect(actions()).toBe('Install');
  expect(document.body.textContent).not.toContain('latest-release');
});

test('a press on Play shows at once, however long the files are looked for', async () => {
  await showCard();
  expect(actions()).toBe('Play Now');
  const answer = Promise.withResolvers<{ installed: boolean }>();
  fakeApi.answer({ game: { isInstalled: () => answer.promise } });
  // Not awaited yet: the promise of the file check is held open, so the state between the press
  // and the answer can be seen.
  const launched = gameStore.launchGame(meadow.id, meadow.name);
  flushSync();
  expect(actions()).toBe('Checking...');
  answer.resolve({ installed: true });
  await pass(0);
  await launched;
  flushSync();
  expect(actions()).toBe('Console');
});

// Playing adds only "play", so the press doesn't also count as one on the card. "Settings" and the
// card itself both open the details, hence the word twice.
test('a press on the card opens the details, one on its buttons does only what they say', async () => {
  await showCard();
  press('Play Now');
  expect(asked).toEqual(['play']);
  press('Settings');
  card().click();
  expect(asked).toEqual(['play', 'details', 'details']);
});

test('the second press of a double click, which falls on a neighbour that moved up, does nothing', async () => {
  await showCard();
  for (const target of [findButton('Play Now')!, findButton('Settings')!, card()]) {
    // `detail` holds the click count, so 2 marks the second press of a double click. A plain
    // click() would not carry that number.
    target.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 2 }));
  }
  expect(asked).toEqual([]);
});

// The installation begins before the card is shown, so CardInstallation.check returns early and
// the back end isn't asked. Completion drops the known modpack update and shows the full ring,
// which fades from 400 ms and is gone at 1000 ms.
test('the end of an installation is shown once, and then the files are looked at again', async () => {
  contentUpdatesStore.modpackUpdates.set(meadow.id, {
    currentVersionId: '1',
    latestVersion: sampleProjectVersion(),
    source: 'modrinth',
    projectId: 'pack',
    modpackName: 'Pack',
  });
  install(10);
  await showCard();
  expect(document.querySelector('[stroke-dasharray]')).not.toBeNull();
  expect(fakeApi.calls('game.isInstalled')).toEqual([]);

  fakeApi.fire('installation:complete', {
    instanceId: meadow.id,
    instanceName: meadow.name,
    kind: 'install',
  });
  flushSync();
  expect(contentUpdatesStore.modpackUpdates.has(meadow.id)).toBe(false);
  expect(document.body.textContent).not.toContain('Needs install');
  await pass(1000);
  expect(document.querySelector('[stroke-dasharray]')).toBeNull();
  expect(actions()).toBe('Play Now');

  // Completions already shown are remembered by their row object, so showing the card once more
  // brings no second ring.
  await showCard();
  expect(document.querySelector('[stroke-dasharray]')).toBeNull();
});

// The highlight waits while the installation runs and while its end is shown. The end of the
// ring's animation clears the highlighted id, so the ring isn't drawn again.
test('a new instance stands out once it can be played', async () => {
  instancesStore.highlightInstance(meadow.id);
  install(10);
  await showCard();
  const ring = () => document.querySelector('.ring');
  expect(ring()).toBeNull();
  fakeApi.fire('installation:complete', {
    instanceId: meadow.id,
    instanceName: meadow.name,
    kind: 'install',
  });
  flushSync();
  await pass(1000);
  ring()!.dispatchEvent(new Event('animationend'));
  flushSync();
  expect(instancesStore.recentlyCreatedId).toBeNull();
  expect(ring()).toBeNull();
});
