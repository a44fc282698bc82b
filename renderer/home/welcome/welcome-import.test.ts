/*
 * Checks when the welcome screen is offered, when it is stored as completed, and which profiles it
 * names as left behind. The first two tests use the exported `welcomeImportStore`; the second
 * mounts the screen and drives it by its buttons. The cases at the end each create a store of
 * their own, so they start with empty state.
 */
import { beforeEach, expect, test } from 'vitest';
import type { ImportItem, ImportList } from '../../../bridge/records/launcher-import.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleSettings } from '../../base/testing/sample-records.ts';
import { press, settled, show } from '../../base/testing/shown-components.ts';
import { launcherImportStore } from '../imports/launcher-import-store.svelte.ts';
import { WelcomeImportStore, welcomeImportStore } from './welcome-import-store.svelte.ts';
import WelcomeImportScreen from './WelcomeImportScreen.svelte';

/**
 * The arguments of all expected `settings.set` calls: one call with one argument. Comparing the
 * whole list also fails if completion is stored twice.
 */
const COMPLETED = [[{ welcomeCompleted: true }]];

const profile: ImportItem = {
  id: 'home',
  name: 'Home',
  gameType: 'vanilla',
  minecraftVersion: '1.20.4',
  importable: true,
  badges: [],
  sharesGameDir: true,
};

const text = () => document.body.textContent;

beforeEach(() => {
  // If this were true, `initialize` would return before it looks for a folder.
  fakeApi.answer({ settings: { getAll: () => sampleSettings({ welcomeCompleted: false }) } });
});

test('if no previous version is found, the welcome is stored as completed', async () => {
  await welcomeImportStore.initialize();
  expect(welcomeImportStore.shouldShow).toBe(false);
  expect(fakeApi.calls('settings.set')).toEqual(COMPLETED);
});

test('if nothing in the found folder can be imported, the import dialog opens instead', async () => {
  // The list stays unanswered until the test calls this. `initialize` doesn't wait for it, so the
  // screen can be looked at while the folder is still being measured.
  let answer: (list: ImportList) => void = () => {};
  const list = () => new Promise<ImportList>((resolve) => (answer = resolve));
  const detectTarnwick3 = () => ({ found: true, dir: '/old' }) as const;
  fakeApi.answer({ instances: { launcherImport: { detectTarnwick3, list } } });
  await welcomeImportStore.initialize();
  show(WelcomeImportScreen, {});
  press('Bring it across');
  expect(text()).toContain('Checking your Minecraft folder');
  // The only profile can't be imported, so `#loadManifest` sets `manifestEmpty` and returns before
  // it asks for an analysis.
  answer({ items: [{ ...profile, importable: false }] });
  await settled();
  expect(text()).toContain('We could not measure this folder');
  press('Bring it across');
  expect(launcherImportStore.isOpen).toBe(true);
  // Opening the dialog completes nothing: as long as `complete` hasn't been called, the welcome
  // can come again at the next start.
  expect(fakeApi.calls('settings.set')).toEqual([]);

  launcherImportStore.reportImported(2);
  await settled();
  expect(text()).toContain('All set');
  launcherImportStore.close();
  press('Continue');
  expect(welcomeImportStore.shouldShow).toBe(false);
  expect(fakeApi.calls('settings.set')).toEqual(COMPLETED);
});

const latest = { ...profile, id: 'latest', name: 'latest-release', importable: false };
const ownFolder = { sharesGameDir: false, gameDir: '/own', gameDirKey: '/own' };
const worlds = [{ name: 'saves', bytes: 1 }];

// In the first case both profiles share one folder, so bringing the importable one brings the
// worlds of `latest` too. In the next two the importable profile has its own folder, so
// `#findStaying` must measure the shared one separately, and `latest` is named only if worlds are
// found there. In the last case `latest` has its own folder and is named without a look at its
// worlds.
test.each([
  ['the folder comes along', [profile, latest], worlds, []],
  ['the folder stays behind', [{ ...profile, ...ownFolder }, latest], worlds, ['Latest Release']],
  ['the folder has no worlds', [{ ...profile, ...ownFolder }, latest], [], []],
  ['a folder of its own', [profile, { ...latest, ...ownFolder }], [], ['Latest Release']],
])('profiles are named if their worlds stay behind: %s', async (_, items, saves, names) => {
  const detectTarnwick3 = () => ({ found: true, dir: '/old' }) as const;
  const analyzeShared = (_dir: string, sharing: readonly unknown[]) => ({
    perItemBytes: {},
    // The back end measures only the folders of the given profiles.
    categories: sharing.length > 0 ? saves : [],
    freeBytes: 1,
    canMove: true,
  });
  fakeApi.answer({
    instances: { launcherImport: { detectTarnwick3, list: () => ({ items }), analyzeShared } },
  });
  const store = new WelcomeImportStore();
  await store.initialize();
  // `initialize` waits neither for the manifest nor for `#findStaying`. Both must be done before
  // `profiles` and `leftBehind` are read.
  await settled();
  store.noteBrought(store.profiles);
  expect(store.leftBehind).toEqual(names);
});
