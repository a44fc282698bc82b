/*
 * Runs the details page of an instance in the document, with the real stores and a fake backend. A
 * test usually sets the answers, loads the instances, navigates to one and shows the page; `open`
 * takes these steps for a single instance. Then it presses buttons or sends events, settles, and
 * checks the text on show or the calls that reached `fakeApi`. The stores are shared between the
 * tests, so what one leaves in them can affect the next.
 */
import { flushSync, mount, unmount } from 'svelte';
import { beforeEach, describe, expect, test } from 'vitest';
import type { ContentItem } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import {
  navigateBack,
  navigateToDetail,
  navigateTo,
} from '../../base/routing/navigation-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import {
  sampleContentItem,
  sampleInstance,
  sampleProjectVersion,
} from '../../base/testing/sample-records.ts';
import { findButton, press, show } from '../../base/testing/shown-components.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import { contentUpdatesStore } from '../../discover/content-updates-store.svelte.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { gameStore } from '../../library/games/game-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import InstanceDetailsPage from './InstanceDetailsPage.svelte';

// These maps live as long as their stores, so a game or an update left by one test would otherwise
// show up in the next.
beforeEach(() => {
  gameStore.runningInstances.clear();
  gameStore.installationStatusCache.clear();
  contentUpdatesStore.modpackUpdates.clear();
});

async function open(fields: Partial<InstanceRecord> = {}): Promise<void> {
  const instance = sampleInstance(fields);
  fakeApi.answer({ instances: { initialize: () => [instance] } });
  await instancesStore.initialize();
  navigateToDetail('instance', instance.id);
  await showPage();
}

async function showPage(): Promise<void> {
  show(InstanceDetailsPage, {});
  await settle();
}

/**
 * The flush comes second, since the answers change the state that the page is drawn from.
 */
async function settle(): Promise<void> {
  await fakeApi.settled();
  flushSync();
}

const text = () => document.body.textContent;

test.each([
  ['a game type without versions of its own', { gameType: 'optifine' }, ['Export']],
  ['a built-in instance', { type: 'latest-release' }, ['Duplicate', 'Export']],
] as const)('some actions are disabled for %s', async (_, fields, disabled) => {
  await open(fields);
  // `!` lets a missing button fail the test rather than count as enabled.
  const items = ['Open Folder', 'Duplicate', 'Export'].filter((name) => findButton(name)!.disabled);
  expect(items).toEqual(disabled);
});

test('the page of a missing instance says that it wasn’t found', async () => {
  navigateToDetail('instance', 'gone');
  await showPage();
  expect(text()).toContain('Instance Not Found');
});

describe('the name', () => {
  const field = () => document.querySelector<HTMLInputElement>('h1 input')!;

  function rename(name: string, key: string): void {
    press('Meadow');
    field().value = name;
    field().dispatchEvent(new Event('input', { bubbles: true }));
    field().dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    flushSync();
  }

  test('typed for one instance isn’t given to the next one that the page shows', async () => {
    const instances = [sampleInstance(), sampleInstance({ id: 'bog', name: 'Bog' })];
    fakeApi.answer({ instances: { initialize: () => instances } });
    await instancesStore.initialize();
    // `bog` is visited first, so that going back from `meadow` leads to it.
    navigateToDetail('instance', 'bog');
    navigateToDetail('instance', 'meadow');
    await showPage();
    // `h` neither stores nor cancels, so the field still holds `Heath` when the page moves on.
    rename('Heath', 'h');
    field().focus();
    navigateBack();
    await settle();
    // The field may be gone by now, hence `?.`. If it's still there, a late blur must not store
    // `Heath` for `bog`.
    document.querySelector('h1 input')?.dispatchEvent(new Event('blur'));
    await settle();
    expect(document.querySelector('h1')!.textContent.trim()).toBe('Bog');
    expect(fakeApi.calls('instances.update').filter(([id]) => id === 'bog')).toEqual([]);
  });

  // Each row holds what is typed, the key, and the calls expected. Spaces around a name are cut
  // off, and a name of nothing but spaces isn't sent.
  test.each([
    [' Heath ', 'Enter', [['meadow', { name: 'Heath' }]]],
    ['Heath', 'Escape', []],
    ['   ', 'Enter', []],
  ])('is stored unless invalid or cancelled: "%s" with %s', async (name, key, updates) => {
    await open();
    rename(name, key);
    await settle();
    expect(fakeApi.calls('instances.update')).toEqual(updates);
  });
});

describe('the tab and the search', () => {
  const searchField = () => document.querySelector<HTMLInputElement>('#search-installed');

  /** Shows the page until the user goes on to the library. Returns the tab and the search. */
  async function visit(act = () => {}): Promise<unknown[]> {
    // Mounted here rather than with `show`, because the page has to be taken down when the visit
    // ends. What the next visit finds must therefore have been kept outside the component.
    const page = mount(InstanceDetailsPage, { target: document.body });
    await settle();
    const tab = document.querySelector('[aria-current="page"]')!.textContent.trim();
    const seen = [tab, searchField()?.value];
    act();
    // Adds the library to the history, so that a following `navigateBack` returns to the visit
    // just made.
    navigateTo('library');
    await unmount(page);
    return seen;
  }

  function search(text: string): void {
    searchField()!.value = text;
    searchField()!.dispatchEvent(new Event('input', { bubbles: true }));
    flushSync();
  }

  beforeEach(async () => {
    const instances = [sampleInstance(), sampleInstance({ id: 'bog', name: 'Bog' })];
    fakeApi.answer({ instances: { initialize: () => instances } });
    await instancesStore.initialize();
    navigateToDetail('instance', 'meadow');
  });

  test('are there again on the way back, and only then', async () => {
    await visit(() => search('lamp'));
    navigateBack();
    // A visit reports what it found before `act` ran, so the press on `Files` shows up one visit
    // later. That tab has no search field, which gives undefined.
    expect(await visit(() => press('Files'))).toEqual(['Content', 'lamp']);
    navigateBack();
    expect(await visit()).toEqual(['Files', undefined]);
    // Opening the instance anew starts on `Content` with an empty search. Going back afterwards
    // finds this newer visit, not the one that was left on `Files`.
    navigateToDetail('instance', 'meadow');
    expect(await visit()).toEqual(['Content', '']);
    navigateBack();
    expect(await visit()).toEqual(['Content', '']);
  });

  // The page stays mounted throughout, unlike in `visit`, so the search has to change with the
  // instance on show.
  test('are there again on the way back from another instance', async () => {
    await showPage();
    search('lamp');
    navigateToDetail('instance', 'bog');
    await settle();
    expect(searchField()!.value).toBe('');
    search('moss');
    navigateBack();
    await settle();
    expect(searchField()!.value).toBe('lamp');
  });
});

test('a double click on Play doesn’t stop the game, nor does one on Stop start it again', async () => {
  await open();
  press('Play');
  await settle();
  // `detail` is the browser's count of clicks in quick succession: 2 is the second half of a
  // double click. By then the button has changed from Play to Stop or back, so that click must be
  // ignored.
  const click = (name: string, detail: number) =>
    findButton(name)!.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }));
  click('Stop', 2);
  expect(fakeApi.calls('game.stop')).toEqual([]);
  click('Stop', 1);
  expect(fakeApi.calls('game.stop')).toEqual([['meadow']]);
  gameStore.runningInstances.clear();
  flushSync();
  click('Play', 2);
  await settle();
  expect(fakeApi.calls('game.launch')).toHaveLength(1);
});

describe('a press on Play while the modpack has an update', () => {
  const launches = () => fakeApi.calls('game.launch');
  const update = {
    currentVersionId: 'old',
    latestVersion: sampleProjectVersion(),
    source: 'modrinth',
    projectId: 'skyforge',
    modpackName: 'Skyforge',
  } as const;

  function link(locked: boolean, content: readonly ContentItem[] = []): void {
    const modpackLink = { status: 'linked', source: 'modrinth', name: 'Skyforge', locked };
    const manifest = { schemaVersion: 1, content, modpackLink };
    fakeApi.answer({ content: { manifest: { get: () => manifest as never } } });
  }

  async function play(locked: boolean, content?: readonly ContentItem[]): Promise<void> {
    link(locked, content);
    await open();
    contentUpdatesStore.modpackUpdates.set('meadow', update);
    // The store holds what was looked at last.
    await contentStore.loadManifest('elsewhere');
    press('Play');
    await settle();
  }

  test('asks first, and plays without it', async () => {
    await play(false);
    expect(text()).toContain('Modpack update available');
    expect(launches()).toEqual([]);
    press('Play anyway');
    await settle();
    expect(launches()).toEqual([['meadow']]);
  });

  test('on the card asks as the page opens, and not when that opens again', async () => {
    link(false);
    contentUpdatesStore.modpackUpdates.set('meadow', update);
    expect(await contentUpdatesStore.offerBeforeLaunch('meadow')).toBe(true);
    await open();
    press('Play anyway');
    await settle();
    expect(launches()).toEqual([['meadow']]);
    // Put back so that the missing question is due to the offer being used up, not to there being
    // no update.
    contentUpdatesStore.modpackUpdates.set('meadow', update);
    await showPage();
    expect(findButton('Play anyway')).toBeUndefined();
    expect(launches()).toHaveLength(1);
  });

  test.each([
    ['mod', true],
    ['resourcepack', false],
  ] as const)('warns about worlds if a %s is removed: %s', async (contentType, warns) => {
    const item = sampleContentItem({ contentType });
    const diff = { added: [], updated: [], removed: [item] };
    fakeApi.answer({ content: { updates: { previewModpack: () => ({ diff }) as never } } });
    await play(false, [item]);
    expect(text()).toContain('Changes');
    expect(text().includes('Worlds change for good')).toBe(warns);
  });

  // The second column holds when other games start, in milliseconds from the press. One second
  // before doesn't matter; after one second later, the update is still applied but nothing is
  // launched.
  test.each([
    ['before it plays', [], [['meadow']]],
    ['and plays, even if another game was running before', [-1000], [['meadow']]],
    ['and doesn’t play if another game was started meanwhile', [-1000, 1000], []],
  ])('updates %s', async (_, otherGames, launched) => {
    await play(false);
    const applyModpack = (id: string) => {
      // An installation that ends tells so before it answers.
      downloadsStore.removeInstanceDownload(id);
      return { success: true as const };
    };
    fakeApi.answer({ content: { updates: { applyModpack } } });
    press('Update & Play');
    // Added after the press and before settling, while the update is still under way. The start
    // time therefore has to decide, not the moment at which a game turns up in the map.
    for (const sincePress of otherGames) {
      const instanceId = `bog ${sincePress}`;
      const startTime = Date.now() + sincePress;
      const run = { instanceId, instanceName: 'Bog', state: 'running', logBuffer: [] } as const;
      gameStore.runningInstances.set(instanceId, { ...run, startTime });
    }
    await settle();
    expect(fakeApi.calls('content.updates.applyModpack')).toEqual([['meadow']]);
    expect(launches()).toEqual(launched);
  });

  // `surfaced` marks an error that the user was already shown, so no second dialog opens.
  test.each([
    ['is shown', {}, true],
    ['was shown already', { surfaced: true as const }, false],
  ])('doesn’t play after a failed update, whose error %s', async (_, told, isOpen) => {
    await play(false);
    const failure = { success: false as const, error: 'No update available', ...told };
    fakeApi.answer({ content: { updates: { applyModpack: () => failure } } });
    press('Update & Play');
    await settle();
    expect(alertDialogStore.isOpen).toBe(isOpen);
    expect(launches()).toEqual([]);
    // The store outlives the test: a dialog left open would fail the next row, which expects none.
    alertDialogStore.close();
  });

  test('plays at once when the user wants no reminder', async () => {
    // The locked link is what turns the reminder off; the update is there all the same.
    await play(true);
    expect(launches()).toEqual([['meadow']]);
  });
});
