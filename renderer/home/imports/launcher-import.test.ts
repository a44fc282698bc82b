/*
 * Tests the launcher import from grouping and progress figures up to the whole dialog, which is
 * shown with a fake back end and worked by pressing its buttons. The dialog tests open it through
 * the shared store, with or without a preset launcher, wait until it settles, and then check its
 * text, the calls that reached the back end or the store's state. Each test sets the answers it
 * needs on top of a common default folder.
 */
import { flushSync } from 'svelte';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ImportItem, ImportList } from '../../../bridge/records/launcher-import.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import {
  findButton,
  press,
  pressAgain,
  settled,
  show,
} from '../../base/testing/shown-components.ts';
import LauncherImportDialogHost from '../../discover/imports/LauncherImportDialogHost.svelte';
import { groupImportItems } from './import-items.ts';
import { importPercentage } from './import-run.svelte.ts';
import { launcherImportStore } from './launcher-import-store.svelte.ts';

/**
 * An item that can be imported and shares no folder, unless `fields` says otherwise. The id
 * doubles as the name, so tests can look for it in the dialog.
 */
const item = (id: string, fields: Partial<ImportItem> = {}): ImportItem => ({
  id,
  name: id,
  gameType: 'vanilla',
  minecraftVersion: '1.20.4',
  importable: true,
  badges: [],
  sharesGameDir: false,
  ...fields,
});

const dialogText = () => document.querySelector('[role="dialog"]')?.textContent;

beforeEach(() => {
  fakeApi.answer({ instances: { launcherImport: { getDefaultPath: () => '/data' } } });
});
afterEach(() => {
  // The store is one object for all tests here, so a dialog left open would carry over into the
  // next. The flush applies the closing at once.
  launcherImportStore.close();
  flushSync();
});

test('profiles that play in one folder stand together, the last played first', () => {
  const shared = { sharesGameDir: true };
  const { groups, singles } = groupImportItems([
    item('old', { ...shared, lastUsed: '2026-01-01' }),
    item('own', { gameDirKey: 'x', gameDir: '/x' }),
    item('refused', { ...shared, importable: false }),
    item('new', { ...shared, lastUsed: '2026-02-01' }),
  ]);
  expect(groups.map(({ dir, members }) => [dir, members.map(({ id }) => id)])).toEqual([
    [null, ['new', 'old']],
  ]);
  expect(singles.map(({ id }) => id)).toEqual(['own']);
});

test.each([
  ['version', 29],
  ['gamedata', 39],
  ['finalizing', 48],
] as const)('progress of the second of four imports in the phase %s: %i %%', (phase, expected) => {
  // The second of four equal parts runs from 25 to 50 percent, and the expected values rise within
  // it.
  expect(importPercentage({ current: 2, total: 4, phase })).toBe(expected);
});

test('only the chosen profile of a shared folder is imported, and failures are shown with their reasons', async () => {
  const shared = { sharesGameDir: true };
  fakeApi.answer({
    instances: {
      launcherImport: {
        list: () => ({ items: [item('a', shared), item('b', shared), item('c')] }),
        // With no sizes given, the merge needs 0 bytes, which fits into the 1 byte that is free.
        analyzeShared: () => ({ perItemBytes: {}, categories: [], freeBytes: 1, canMove: false }),
        // Answers for "d" and "e" although they are never asked for, to cover how failures with a
        // code are worded: those show a text of the launcher's own, while "c", without a code,
        // shows its error as it came.
        run: () => [
          { id: 'b', success: true, instanceId: 'b' },
          { id: 'c', success: false, error: 'No such version' },
          { id: 'd', success: false, error: 'ENOSPC: no space left', code: 'ENOSPC' },
          { id: 'e', success: false, error: 'No such folder', code: 'unreadable' },
        ],
      },
    },
  });
  const counts: number[] = [];
  const unsubscribe = launcherImportStore.onImported((count) => counts.push(count));
  show(LauncherImportDialogHost, {});
  launcherImportStore.open();
  await settled();
  press('Official launcher');
  await settled();
  press('Continue');
  await settled();
  pressAgain('Import');
  // Without this press, the first member of the group would be imported. "c" shares no folder and
  // comes along in any case.
  press('b');
  press('Import');
  await settled();
  expect(fakeApi.calls('instances.launcherImport.run')).toMatchObject([
    ['official', '/data', [{ id: 'b' }, { id: 'c' }]],
  ]);
  expect(dialogText()).toContain('Some profiles could not be imported');
  expect(dialogText()).toContain('c: No such version');
  expect(dialogText()).toContain('Imported: b');
  expect(dialogText()).toContain('d: Could not write files to disk');
  expect(dialogText()).toContain('e: Instance files could not be read');
  // Four results, but only one success, so listeners hear of one new instance.
  expect(counts).toEqual([1]);
  unsubscribe();
});

test.each<[string, ImportItem[], said: string]>([
  ['no other profile is there', [], 'copy them there'],
  ['another profile can be imported', [item('a')], 'handled in the next step'],
])('the worlds of default profiles are mentioned when %s', async (_, others, said) => {
  const latest = item('latest', { importable: false, reason: 'rolling', sharesGameDir: true });
  fakeApi.answer({
    instances: { launcherImport: { list: () => ({ items: [latest, ...others] }) } },
  });
  show(LauncherImportDialogHost, {});
  launcherImportStore.open('official');
  await settled();
  expect(dialogText()).toContain(said);
});

test('profiles that arrive after a press on Back are dropped', async () => {
  let answer: (list: ImportList) => void = () => {};
  // Stays pending until the test calls `answer`, which is set only once the dialog asks for the
  // list.
  const list = () => new Promise<ImportList>((resolve) => (answer = resolve));
  fakeApi.answer({ instances: { launcherImport: { list } } });
  show(LauncherImportDialogHost, {});
  launcherImportStore.open();
  await settled();
  press('Modrinth app');
  flushSync();
  // Gives the default folder time to arrive, so that `list` has been called. Otherwise `answer`
  // would still be the empty function, and the test would prove nothing.
  await new Promise((resolve) => setTimeout(resolve, 20));
  press('Back');
  answer({ items: [item('late')] });
  await settled();
  expect(findButton('Modrinth app')).toBeDefined();
  expect(dialogText()).not.toContain('late');
});

test('an import that fails as a whole shows the error, and its dialog can be closed', async () => {
  const run = () => {
    throw new Error('The disk is gone');
  };
  fakeApi.answer({ instances: { launcherImport: { list: () => ({ items: [item('a')] }), run } } });
  show(LauncherImportDialogHost, {});
  launcherImportStore.open('prism');
  await settled();
  // Prism has no merge step, so the list leads straight to the import.
  press('Import');
  await settled();
  expect(dialogText()).toMatch(/Could not read Prism instances.*The disk is gone/);
  // Closing works again because the failure has moved the dialog from "importing" to "error".
  press('Cancel');
  expect(launcherImportStore.isOpen).toBe(false);
});
