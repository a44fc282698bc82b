/*
 * Plays drags and drops on the page's body and follows them through the overlay to their end: an
 * import dialog, the question for an instance, or copies made by the fake api. The fake api
 * decides by file name what a file is, so the names in each test are chosen for the answers they
 * get. The stores are shared by all tests, which is why they're emptied after each one. Results
 * are read from the toasts, the stores' payloads and the recorded api calls.
 */
import { flushSync } from 'svelte';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { until } from '../../../tests/until.ts';
import { LAYER_HEIGHTS, openLayer } from '../../base/controls/layers.ts';
import { navigationStore } from '../../base/routing/navigation-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleContentItem, sampleInstance } from '../../base/testing/sample-records.ts';
import { show } from '../../base/testing/shown-components.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import {
  importModpackDialogStore,
  importOptifineDialogStore,
} from '../../library/imports/file-import-stores.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { addToInstanceStore } from './add-to-instance-store.svelte.ts';
import AddToInstanceDialog from './AddToInstanceDialog.svelte';
import FileDropOverlay from './FileDropOverlay.svelte';

const HINT = 'Drop a mod, resource pack, or modpack';

/**
 * A plain event with the drag data attached to it, and files that have a name but no content. The
 * event is returned so that a test can see whether a handler took it. `flushSync` brings the page
 * up to date before the next check.
 */
function drag(type: string, { files = [] as string[], types = ['Files'] } = {}) {
  const dataTransfer = { types, files: files.map((name) => new File([], name)) };
  const event = new Event(type, { bubbles: true, cancelable: true });
  Object.assign(event, { dataTransfer, relatedTarget: null });
  document.body.dispatchEvent(event);
  flushSync();
  return event;
}

/**
 * Waits for the api calls that the drop sets off, and then for the page to show their results.
 */
async function drop(...files: string[]): Promise<void> {
  drag('drop', { files });
  await fakeApi.settled();
  flushSync();
}

const toasts = () => toastStore.items.map(({ title }) => title);

/**
 * Calling it again within a test replaces the instances that `beforeEach` set up.
 */
async function haveInstances(...instances: InstanceRecord[]): Promise<void> {
  fakeApi.answer({ instances: { initialize: () => instances } });
  await instancesStore.initialize();
}

beforeEach(async () => {
  // Several tests take paths that log a warning on purpose.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const recognized = { mcVersion: '1', edition: 'a', optifineVersion: 'a', modCompatible: true };
  fakeApi.answer({
    installation: {
      // "fake" in the name stands for a file that only looks like an OptiFine installer.
      previewOptifineFile: (filename) =>
        filename.includes('fake')
          ? { recognized: false, filename }
          : { recognized: true, filename, ...recognized },
      // "textures" is tested first and throws, which shows that an archive that can't be read as a
      // modpack is still treated as a resource pack. Other paths are modpacks only if they contain
      // "pack".
      previewModpackFile: (path) => {
        if (path.includes('textures')) throw new Error('Damaged');
        return path.includes('pack') ? ({ name: 'Pack' } as never) : null;
      },
    },
  });
  await haveInstances(sampleInstance({ gameType: 'fabric' }));
  show(FileDropOverlay, {});
});

afterEach(() => {
  vi.restoreAllMocks();
  // `dismiss` puts a new array in place of the old one, so the loop still reaches every toast.
  for (const { id } of toastStore.items) toastStore.dismiss(id);
  importModpackDialogStore.close();
  importOptifineDialogStore.close();
  addToInstanceStore.cancel();
  // Leaves the detail page, or the next test would have an instance on screen and never be asked
  // for one.
  navigationStore.navigateTo('library');
});

describe('a drop of', () => {
  const mods = (...names: string[]) =>
    names.map((name) => ({ path: expect.stringContaining(name), subdir: 'mods' }));
  const textures = { path: expect.stringContaining('textures.zip'), subdir: 'resourcepacks' };

  // The first modpack wins, even when other files come before it or its ending is in capitals.
  // Further packs aren't counted as left over: of `b.jar`, `export-pack.ZIP` and `c.tarnpack` only
  // the first makes up the 1.
  test.each([
    [['a.mrpack', 'b.jar', 'textures.zip'], 'a.mrpack', 2],
    [['b.jar', 'export-pack.ZIP', 'c.tarnpack'], 'export-pack.ZIP', 1],
    [['a.mrpack', 'b.mrpack'], 'a.mrpack', 0],
  ])('%j imports the pack %s and leaves %i', async (files, pack, left) => {
    await drop(...files);
    expect(importModpackDialogStore.initialFilePath).toContain(pack);
    expect(toasts()).toEqual(
      left ? [`Importing the modpack. ${left} other file(s) were not added`] : [],
    );
  });

  test('two OptiFine installers and a mod imports the first', async () => {
    await drop('OptiFine_1.jar', 'optifine_2.jar', 'b.jar');
    expect(importOptifineDialogStore.initialFilePath).toContain('OptiFine_1.jar');
    expect(toasts()).toEqual(['Importing OptiFine. 2 other file(s) were not added']);
    // Only one preview is needed, as the search ends with the first installer that is recognised.
    // Unlike a second modpack, the second installer counts among the 2 left over.
    expect(fakeApi.calls('installation.previewOptifineFile')).toHaveLength(1);
  });

  // The unrecognised installer is offered as an ordinary mod, and the text file isn't part of the
  // question.
  test('mods and resource packs asks which instance gets them', async () => {
    await drop('a.jar', 'fake-optifine.jar', 'textures.zip', 'notes.txt');
    const files = [...mods('a.jar', 'fake-optifine.jar'), textures];
    expect(addToInstanceStore.payload).toEqual({ files, forgeOnly: false });
  });

  test('ZIP archives adds those that the game loads, and names the others', async () => {
    fakeApi.answer({
      instances: {
        // Null means that the game can't load the archive. One that fails to open counts as a
        // resource pack, which is why `damaged.zip` is the second file in the payload below.
        folderForZip(path) {
          if (path.includes('damaged')) throw new Error('Damaged');
          if (path.includes('sun')) return 'shaderpacks';
          return path.includes('old') ? 'mods' : null;
        },
      },
    });
    await drop('a.zip', 'sun.zip', 'damaged.zip', 'b.zip', 'old.zip');
    expect(addToInstanceStore.payload?.files).toMatchObject([
      { subdir: 'shaderpacks' },
      { subdir: 'resourcepacks' },
      { subdir: 'mods' },
    ]);
    // Five archives are refused, so three are named and the rest becomes "+2". The text file isn't
    // among them.
    await drop('1.zip', '2.zip', 'notes.txt', '3.zip', '4.zip', '5.zip');
    expect(toasts()).toEqual(['Not added: a.zip, b.zip', 'Not added: 1.zip, 2.zip, 3.zip, +2']);
  });

  test('folders adds none, and names them', async () => {
    // A folder is named by the last part of its path. The dots in "World 1.21" and ".minecraft"
    // must not be taken for file endings.
    await drop('.minecraft/saves/Gorge', 'World 1.21', '.minecraft');
    expect(toasts()).toEqual(['Not added: Gorge, World 1.21, .minecraft']);
  });

  test('files of other kinds says that they can’t be added', async () => {
    await drop('notes.txt', 'a.png');
    expect(toasts()).toEqual(['That file type cannot be added here']);
  });
});

test('the hint is there while files are over the window, unless a part of the page takes them', async () => {
  const isShown = () => document.body.textContent.includes(HINT);
  // Dragged text isn't a file, so the overlay stays out of it.
  drag('dragover', { types: ['text/plain'] });
  expect(isShown()).toBe(false);
  // Browsers allow a drop only where the default of `dragover` is prevented.
  expect(drag('dragover').defaultPrevented).toBe(true);
  expect(isShown()).toBe(true);

  // Stands for a part of the page that handles the drag itself. It prevents the default before the
  // event has bubbled up from the body, and the hint has to go.
  const take = (event: Event) => event.preventDefault();
  document.body.addEventListener('dragover', take);
  drag('dragover');
  document.body.removeEventListener('dragover', take);
  // The hint doesn't vanish with the event itself, so this waits for it.
  await until(() => expect(isShown()).toBe(false));

  drag('dragover');
  drag('dragleave');
  await until(() => expect(isShown()).toBe(false));
});

test('dropped files go to the instance on screen, and one toast tells what came of it', async () => {
  // A project's page that was reached from the instance "meadow", which therefore gets the files
  // without a question.
  navigationStore.navigateToDetail('mod', 'lanterns', 'modrinth', 'meadow');
  fakeApi.answer({
    instances: {
      // The mods folder takes one of two files and renames it, and the other folder takes its only
      // one. That makes 2 of 3, with a failure and a new name in the same toast.
      importFiles: (_id, folder) =>
        folder === 'mods'
          ? { imported: 1, errors: ['b.jar: full'], renamed: ['a (1).jar'] }
          : { imported: 1, errors: [] },
    },
  });
  await drop('a.jar', 'b.jar', 'textures.zip');
  expect(fakeApi.calls('instances.importFiles')).toEqual([
    ['meadow', 'mods', [expect.stringContaining('a.jar'), expect.stringContaining('b.jar')]],
    ['meadow', 'resourcepacks', [expect.stringContaining('textures.zip')]],
  ]);
  expect(toastStore.items).toMatchObject([
    {
      title: 'Some files could not be imported',
      body: expect.stringMatching(/^2 of 3 item\(s\) added to this folder\n.*: a \(1\)\.jar$/),
    },
  ]);
  // One refresh is enough for both folders.
  expect(fakeApi.calls('content.manifest.refresh')).toEqual([['meadow']]);
});

test.each([
  [['a.jar', 'sun.zip'], 'Mods Not Supported'],
  [['sun.zip'], 'Shaders Not Supported'],
])('the plain game takes resource packs, and not %j', async (files, word) => {
  // A sample instance without a game type is the plain game, which has no mod loader.
  await haveInstances(sampleInstance({ id: 'plain' }));
  navigationStore.navigateToDetail('instance', 'plain');
  fakeApi.answer({
    instances: {
      folderForZip: (path) => (path.includes('sun') ? 'shaderpacks' : 'resourcepacks'),
    },
  });
  // Nothing is left after the unsupported files are taken out, so no copy is made and the only
  // toast is the refusal. When two kinds are refused, the title names the mods.
  await drop(...files);
  expect(toasts()).toEqual([word]);
  await drop(...files, 'textures.zip');
  // The single recorded call belongs to the second drop, and holds just the resource pack.
  expect(fakeApi.calls('instances.importFiles')).toEqual([
    ['plain', 'resourcepacks', [expect.stringContaining('textures.zip')]],
  ]);
  expect(toasts()).toEqual([word, word, 'Files imported']);
});

test('OptiFine by itself takes shaders, and no mods', async () => {
  await haveInstances(sampleInstance({ id: 'optifine', gameType: 'optifine' }));
  navigationStore.navigateToDetail('instance', 'optifine');
  fakeApi.answer({ instances: { folderForZip: () => 'shaderpacks' } });
  // The shader pack is still copied although the mod beside it is refused.
  await drop('a.jar', 'sun.zip');
  expect(toastStore.items[0]?.body).toBe('Loader mismatch (instance is OptiFine)');
  expect(fakeApi.calls('instances.importFiles')).toEqual([
    ['optifine', 'shaderpacks', [expect.stringContaining('sun.zip')]],
  ]);
});

test('the player is told of a mod for another loader once the platforms have recognised it', async () => {
  await haveInstances(sampleInstance({ gameType: 'fabric' }));
  navigationStore.navigateToDetail('instance', 'meadow');
  // Keeps the refresh open until the test resolves it, which proves that the result is reported
  // without waiting for the platforms.
  const answered = Promise.withResolvers<void>();
  // Only "Chests" deserves the warning: "Old" is also for Forge but wasn't dropped, and "Lanterns"
  // fits the Fabric instance.
  const mods = [
    sampleContentItem({ name: 'Old', filename: 'old.jar', loaders: ['forge'] }),
    sampleContentItem({ name: 'Chests', filename: 'a.jar', loaders: ['forge'] }),
    sampleContentItem({ name: 'Lanterns', filename: 'b.jar', loaders: ['fabric'] }),
  ];
  const manifest = { schemaVersion: 1, content: mods } as const;
  fakeApi.answer({
    instances: { importFiles: () => ({ imported: 2, errors: [] }) },
    content: {
      manifest: {
        get: () => manifest,
        refresh: () => answered.promise.then(() => ({ manifest }) as never),
      },
    },
  });
  // Uses `drag` because the refresh set off by this drop stays pending until `answered` is
  // resolved.
  drag('drop', { files: ['a.jar', 'b.jar'] });
  await until(() => expect(toasts()).toEqual(['Files imported']));
  answered.resolve();
  await until(() =>
    expect(toasts()).toEqual(['Files imported', 'Made for another mod loader: Chests']),
  );
});

// No file was copied, so the reason takes the place of the general failure text and shows the path
// that is missing.
test('nothing is added where the folder of the instance was renamed, which the player is told', async () => {
  await haveInstances(sampleInstance({ gameType: 'fabric', directory: '/games/meadow' }));
  navigationStore.navigateToDetail('instance', 'meadow');
  const answer = { imported: 0, errors: ['folder_missing'] };
  fakeApi.answer({ instances: { importFiles: () => answer } });
  await drop('a.jar');
  expect(toastStore.items[0]?.body).toContain("This instance's folder is gone:\n/games/meadow");
});

// An instance is on screen here too, but an open layer covers its page, so the files aren't taken
// to be meant for it.
test('files that are dropped on a dialog ask which instance gets them', async () => {
  navigationStore.navigateToDetail('instance', 'meadow');
  const element = document.createElement('div');
  const closeLayer = openLayer({ element, height: LAYER_HEIGHTS.base, onEscape: () => {} });
  await drop('a.jar');
  closeLayer();
  expect(addToInstanceStore.isOpen).toBe(true);
});

test('files that are dropped without any instance say that one must be created first', async () => {
  // Replaces the instance from `beforeEach` with an empty list.
  await haveInstances();
  await drop('a.jar');
  expect(addToInstanceStore.isOpen).toBe(false);
  expect(toasts()).toEqual(['Create an instance first, then drop the mod onto it']);
});

// Each case gives the folder, whether Forge is required, the instances that are ruled out, and the
// reason shown on their rows. NeoForge meets the need for Forge, so the last instance can be
// picked in every case.
test.each([
  ['mods', false, ['Plain'], 'No mod loader'],
  ['mods', true, ['Plain', 'Fabric'], 'Needs Forge'],
  ['shaderpacks', false, ['Plain'], 'No mod loader'],
  ['resourcepacks', false, [], ''],
] as const)(
  'for %s (only Forge: %s), the instances %j can’t be picked',
  async (subdir, forgeOnly, out, why) => {
    await haveInstances(
      sampleInstance({ id: 'plain', name: 'Plain' }),
      sampleInstance({ id: 'fabric', name: 'Fabric', gameType: 'fabric' }),
      sampleInstance({ id: 'forge', name: 'Forge', gameType: 'neoforge' }),
    );
    show(AddToInstanceDialog, {});
    const answer = addToInstanceStore.pick([{ path: '/a', subdir }], { forgeOnly });
    flushSync();
    const rows = [...document.querySelectorAll<HTMLElement>('button[aria-disabled]')];
    const disabled = rows.filter((row) => row.ariaDisabled === 'true');
    // Compares in both directions: a row that is disabled without being expected turns into
    // undefined, and an expected one that isn't disabled is missing from the list.
    expect(disabled.map((row) => out.find((name) => row.textContent.includes(name)))).toEqual(out);
    for (const row of disabled) {
      expect(row.textContent).toContain(why);
      row.click();
    }
    // Clicks on disabled rows must not answer the question, so it's still open for the last row.
    expect(addToInstanceStore.isOpen).toBe(true);
    rows.at(-1)!.click();
    expect(await answer).toBe('forge');
  },
);
