/*
 * Mounts the context menu in the document for each test and works it through DOM events, while a
 * fake back end answers and records the calls. `open` shows the menu for a sample instance, and
 * `settle` lets answers arrive and be drawn before anything is checked.
 */
import { flushSync, mount, unmount } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { navigationStore } from '../../base/routing/navigation-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleInstance } from '../../base/testing/sample-records.ts';
import { findButton, press } from '../../base/testing/shown-components.ts';
import { gameStore } from '../games/game-store.svelte.ts';
import InstanceContextMenu from './InstanceContextMenu.svelte';

let menu: InstanceContextMenu;

beforeEach(() => {
  // Only timeouts are faked: `open` and `settle` move them on by hand, while promises and `Date`
  // stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  menu = mount(InstanceContextMenu, { target: document.body });
});
afterEach(async () => {
  await unmount(menu);
  // The store is shared, so the entry that the menu test sets would otherwise last into later
  // tests.
  gameStore.runningInstances.clear();
  vi.useRealTimers();
});

function open(instance: InstanceRecord): void {
  menu.open(new MouseEvent('contextmenu', { clientX: 5, clientY: 5 }), instance);
  // Svelte draws changes in batches: this draws the opened menu, and the second call draws what
  // the timers changed.
  flushSync();
  vi.advanceTimersByTime(100);
  flushSync();
}

async function settle(): Promise<void> {
  await vi.advanceTimersByTimeAsync(0);
  flushSync();
}

const items = () =>
  [...document.querySelectorAll('.menu-item')].map((item) => item.textContent.trim());

/**
 * A pinned instance has "Unpin" in place of the first label, so its row spells out the whole list.
 */
const ALWAYS = ['Pin to top', 'Settings', 'Open Folder'];

test.each([
  ['a custom instance', {}, [...ALWAYS, 'Duplicate', 'Export', 'Delete Instance']],
  [
    'a pinned OptiFine',
    { gameType: 'optifine', pinned: true },
    ['Unpin', 'Settings', 'Open Folder', 'Duplicate', 'Delete Instance'],
  ],
  ['a default instance', { type: 'latest-release' }, [...ALWAYS, 'Delete Instance']],
  ['a running one', { id: 'running' }, [...ALWAYS, 'Duplicate', 'Export']],
] as const)('the menu of %s', (_name, fields, expected) => {
  // Each row has this entry, but only the last row's instance has its id. The others thus show
  // that a different running game doesn't remove "Delete Instance".
  gameStore.runningInstances.set('running', {
    instanceId: 'running',
    instanceName: '',
    state: 'running',
    startTime: 0,
    logBuffer: [],
  });
  open(sampleInstance(fields));
  expect(items()).toEqual(expected);
});

test('an instance can be deleted only after typing its name, and its page closes then', async () => {
  navigationStore.navigateToDetail('instance', 'meadow');
  // Imported ones may have a line break, which the field doesn't take.
  open(sampleInstance({ name: 'My\nmeadow' }));
  press('Delete Instance');
  // The menu has to be gone by now, since its item has the same text as the dialog's button that
  // is looked up next.
  expect(items()).toEqual([]);
  const confirm = findButton('Delete Instance')!;
  expect(confirm.disabled).toBe(true);
  const field = document.querySelector<HTMLInputElement>('[role=dialog] input')!;
  // Enter in the empty field must not get round the disabled button.
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await settle();
  expect(fakeApi.calls('instances.delete')).toEqual([]);
  // Case and outer spaces don't count, and a space matches the line break, so " MY MEADOW " fits
  // "My\nmeadow".
  field.value = ' MY MEADOW ';
  field.dispatchEvent(new Event('input', { bubbles: true }));
  flushSync();
  expect(confirm.disabled).toBe(false);

  // Clicking the label chooses to keep the files: the button's text changes, and the request
  // carries `false` for `deleteData`.
  document.querySelector<HTMLElement>('[role=dialog] label')!.click();
  flushSync();
  press('Remove Instance');
  await settle();
  expect(fakeApi.calls('instances.delete')).toEqual([['meadow', false]]);
  expect(navigationStore.page).toBe('library');
});

test.each([
  ['No file manager', 'No file manager'],
  ['folder_missing', expect.stringContaining('folder is gone')],
])('a folder that doesn’t open is told about: %s', async (error, message) => {
  // `folderFailureText` passes the first error on unchanged, but turns the code `folder_missing`
  // into a sentence.
  fakeApi.answer({ instances: { openDirectory: () => ({ success: false, error }) } });
  open(sampleInstance());
  press('Open Folder');
  await settle();
  expect(alertDialogStore.message).toEqual(message);
});
