/*
 * Tests which game versions can start straight into a world, and then the tab that lists an
 * instance's worlds. The tab talks to a fake back end whose listing reads the variable `worlds` at
 * each call, so a test changes that variable and then causes a new listing. The tests press
 * buttons or fire events, wait with `settle`, and check the names on the page or the calls that
 * were made. Before each of them the tab is shown for `redstone` and its first listing has ended.
 */
import { flushSync } from 'svelte';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { SuccessResult } from '../../../bridge/records/success-result.ts';
import type { WorldInfo } from '../../../bridge/records/worlds.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { findButton, press, show } from '../../base/testing/shown-components.ts';
import { gameStore } from '../../library/games/game-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import InstanceWorldsTab from './InstanceWorldsTab.svelte';
import { supportsJoinWorldOnLaunch } from './join-world.ts';

// What follows a hyphen is cut off, so 1.20-rc1 counts as 1.20. Parts are compared as numbers,
// which puts 1.9 before 1.20, and 23w13a is one week too early.
test.each([
  ['1.20', true],
  ['1.20.1', true],
  ['1.20-rc1', true],
  ['1.21', true],
  ['23w14a', true],
  ['24w01a', true],
  ['1.19.4', false],
  ['1.9', false],
  ['23w13a', false],
  ['b1.7.3', false],
  ['latest-release', false],
  ['', false],
  [undefined, false],
])('the game %s can begin in a world: %s', (version, expected) => {
  expect(supportsJoinWorldOnLaunch(version)).toBe(expected);
});

/**
 * With these defaults the folder's name is shown, as `levelName` is empty, and `modifiedAt` counts
 * as the time of the last game.
 */
function world(folderName: string, fields: Partial<WorldInfo> = {}): WorldInfo {
  return {
    folderName,
    levelName: '',
    sizeBytes: 1000,
    modifiedAt: '2026-01-01T00:00:00.000Z',
    lastPlayedMs: 0,
    gameMode: 'survival',
    hardcore: false,
    locked: false,
    fromCurseforge: false,
    ...fields,
  };
}

/**
 * Waits for the fake back end, then applies the pending Svelte updates, so that the page can be
 * checked right after.
 */
const settle = async () => {
  await fakeApi.settled();
  flushSync();
};
const names = () =>
  [...document.querySelectorAll('section li p:first-child')].map((name) =>
    name.textContent!.trim(),
  );

/**
 * Opens the menu of the first world. 100 ms of timeouts pass at once, and the real timers are back
 * before the test awaits anything.
 */
function openMenu(): void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  press('More actions');
  vi.advanceTimersByTime(100);
  vi.useRealTimers();
  flushSync();
}

describe('the tab', () => {
  let worlds: WorldInfo[];

  beforeEach(async () => {
    worlds = [
      world('survival_backup', { levelName: '§6My Base', sizeBytes: 3000 }),
      world('Old', { lastPlayedMs: 5 }),
    ];
    fakeApi.answer({ content: { worlds: { listForInstance: () => worlds } } });
    await instancesStore.initialize();
    show(InstanceWorldsTab, { instanceId: 'redstone' });
    await settle();
    // Vitest calls the returned function after each test, so a game that one test marks as running
    // doesn't run in the next.
    return () => gameStore.runningInstances.clear();
  });

  test('worlds are found by their folders, and a first press on Size puts the largest first', () => {
    expect(names()).toEqual(['My Base', 'Old']);
    // Sorting by another column first makes the press on Size a first press, which starts with the
    // largest: 3000 before 1000. The second press turns the order round.
    press('World');
    press('Size');
    expect(names()).toEqual(['My Base', 'Old']);
    press('Size');
    expect(names()).toEqual(['Old', 'My Base']);
    const filter = document.querySelector('input')!;
    // Only the folder `survival_backup` contains this text, and in small letters, so the filter
    // must look at folders and ignore case.
    filter.value = 'BACKUP';
    filter.dispatchEvent(new Event('input', { bubbles: true }));
    flushSync();
    expect(names()).toEqual(['My Base']);
  });

  test('a world that was installed appears in the list', async () => {
    worlds = [world('New')];
    fakeApi.fire('installation:complete', {
      instanceId: 'redstone',
      instanceName: '',
      kind: 'install',
    });
    await settle();
    expect(names()).toEqual(['New']);
  });

  test('who comes back from the folder finds his new world, and no list is made twice at once', async () => {
    const lists = () => fakeApi.calls('content.worlds.listForInstance').length;
    const comeBack = () => {
      window.dispatchEvent(new Event('focus'));
      flushSync();
    };
    // The folder hasn't been opened yet, so this return causes no listing, and the count stays at
    // the one from `beforeEach`.
    comeBack();
    press('Open saves folder');
    await settle();
    expect(lists()).toBe(1);

    // This listing stays open until the test resolves it, so both returns fall into the time of
    // one request. The second must wait, which keeps the count at 2.
    const old = Promise.withResolvers<WorldInfo[]>();
    fakeApi.answer({ content: { worlds: { listForInstance: () => old.promise } } });
    comeBack();
    comeBack();
    await vi.waitFor(() => expect(lists()).toBe(2));
    fakeApi.answer({ content: { worlds: { listForInstance: () => [world('New')] } } });
    old.resolve(worlds);
    // The third listing begins only when the old one has ended, hence the second wait.
    await settle();
    await settle();
    expect([lists(), names()]).toEqual([3, ['New']]);
  });

  test('a world moves to another instance, and the list follows', async () => {
    openMenu();
    press('Move to instance...');
    fakeApi.answer({
      content: { worlds: { move: () => ({ success: true, newFolderName: 'Old (2)' }) } },
    });
    // The back end no longer lists the first world after the move, so the new list proves that the
    // tab asked again.
    worlds = worlds.slice(1);
    document.querySelector<HTMLElement>('[role=dialog] li button')!.click();
    await settle();
    expect(fakeApi.calls('content.worlds.move')).toEqual([
      ['redstone', 'survival_backup', expect.any(String)],
    ]);
    expect(alertDialogStore.message).toContain('Saved as "Old (2)" in ');
    expect(names()).toEqual(['Old']);
  });

  test('a world is deleted only once the player has confirmed it', async () => {
    openMenu();
    press('Delete world');
    await settle();
    expect(fakeApi.calls('content.worlds.delete')).toEqual([]);
    // The first press chose the menu's entry; this one confirms in the dialog, whose button has
    // the same label.
    press('Delete world');
    await settle();
    expect(fakeApi.calls('content.worlds.delete')).toEqual([['redstone', 'survival_backup']]);
  });

  test('if worlds share a name, the question before a deletion names the folder', async () => {
    worlds = ['City', 'City (2)'].map((folder) => world(folder, { levelName: 'City' }));
    press('Refresh');
    await settle();
    openMenu();
    press('Delete world');
    expect(document.querySelector('[role=dialog]')!.textContent).toContain('"saves/City"');
  });

  test('a copy that mixes two states of a world is named, and not called a success', async () => {
    // The answer is a failure that still names a new folder: the copy exists, so the message must
    // tell the player which one it is.
    const answer = { success: false, error: '', code: 'WORLD_PLAYED', newFolderName: 'Old (2)' };
    fakeApi.answer({ content: { worlds: { copy: () => answer } } });
    openMenu();
    press('Copy to instance...');
    document.querySelector<HTMLElement>('[role=dialog] li button')!.click();
    await settle();
    expect(alertDialogStore.title).toBe('Copy failed');
    expect(alertDialogStore.message).toContain('The copy "Old (2)" in ');
  });

  test('a copied world is in the list of the instance to which the player has gone meanwhile', async () => {
    const copied = Promise.withResolvers<SuccessResult>();
    fakeApi.answer({ content: { worlds: { copy: () => copied.promise } } });
    openMenu();
    press('Copy to instance...');
    document.querySelector<HTMLElement>('[role=dialog] li button')!.click();
    show(InstanceWorldsTab, { instanceId: 'other' });
    // Each call has the instance's id as its argument, so the flat list shows whose worlds were
    // listed, in order.
    const lists = () => fakeApi.calls('content.worlds.listForInstance').flat();
    expect(lists()).toEqual(['redstone', 'other']);
    copied.resolve({ success: true });
    await settle();
    // The copy began in `redstone`, but the tab now shown is the one that lists its worlds again.
    expect(lists()).toEqual(['redstone', 'other', 'other']);
  });

  test('while its game runs, a world can be neither joined nor taken away', async () => {
    gameStore.runningInstances.set('redstone', {
      instanceId: 'redstone',
      instanceName: '',
      state: 'running',
      startTime: 0,
      logBuffer: [],
    });
    flushSync();
    expect(findButton('Play world')!.title).toBe('This instance is already running.');
    openMenu();
    expect(findButton('Delete world')!.disabled).toBe(true);
    // Copying leaves the world where it is, so it stays possible during the game.
    expect(findButton('Copy to instance...')!.disabled).toBe(false);

    worlds = [];
    fakeApi.fire('game:state-changed', { instanceId: 'another', state: 'stopped' });
    await settle();
    // The game of another instance has stopped, so the list still has its two worlds though the
    // back end would now return none.
    expect(names()).toHaveLength(2);
    fakeApi.fire('game:state-changed', { instanceId: 'redstone', state: 'stopped' });
    await settle();
    expect(names()).toEqual([]);
  });
});
