/*
 * Runs the two import dialogs, one for modpack files and one for OptiFine installers, against a
 * fake back end. Each test sets the back end's answers, mounts a dialog host, opens the store with
 * a file path and waits with `settled` before it reads the page or presses a button. The stores
 * are modules that all tests share, so a hook closes them after each test.
 */
import { flushSync } from 'svelte';
import { afterEach, expect, test } from 'vitest';
import type { PackFilePreview } from '../../../bridge/records/pack-files.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleInstance } from '../../base/testing/sample-records.ts';
import { findButton, press, show } from '../../base/testing/shown-components.ts';
import {
  importModpackDialogStore,
  importOptifineDialogStore,
} from '../../library/imports/file-import-stores.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { addToInstanceStore } from '../add-files/add-to-instance-store.svelte.ts';
import ImportModpackDialogHost from './ImportModpackDialogHost.svelte';
import ImportOptiFineDialogHost from './ImportOptiFineDialogHost.svelte';

/**
 * A preview that can be imported as it stands; tests spread it and override fields for the other
 * cases.
 */
const packOf = (name: string): PackFilePreview => ({
  format: 'mrpack',
  name,
  minecraftVersion: '1.20.1',
  modCount: 3,
  importable: true,
  filename: `${name}.mrpack`,
});

/**
 * Takes the first input on the page, so the name field has to come before any other. Without an
 * input, reading `value` throws and the test fails.
 */
const nameField = () => document.querySelector<HTMLInputElement>('input')!;
const dialogText = () => document.querySelector('[role="dialog"]')?.textContent;

/** Long enough for all answers but those that a test holds back. */
async function settled(): Promise<void> {
  // This flush runs pending effects, so that the requests they start are under way during the
  // wait. The one after the wait puts what the answers changed on the page.
  flushSync();
  await new Promise((resolve) => setTimeout(resolve, 20));
  flushSync();
}

/** Answers that the test gives when it likes, by the path that was asked about. */
function heldAnswers<Value>() {
  const answers = new Map<string, (value: Value) => void>();
  // Keeps the promise's resolver under its path. A second question about the same path replaces
  // the first resolver, and the first promise then stays pending.
  const ask = (path: string) => new Promise<Value>((resolve) => void answers.set(path, resolve));
  // Throws if nothing has asked about the path yet, so a test can answer only after the request
  // has gone out.
  return { ask, answer: (path: string, value: Value) => answers.get(path)!(value) };
}

afterEach(() => {
  importModpackDialogStore.close();
  importOptifineDialogStore.close();
  addToInstanceStore.cancel();
  flushSync();
});

test('only the pack that was dropped last is shown, under a name that is free', async () => {
  const previews = heldAnswers<PackFilePreview | null>();
  fakeApi.answer({
    instances: { initialize: () => [sampleInstance({ name: 'New' })] },
    installation: { previewModpackFile: previews.ask },
  });
  await instancesStore.initialize();
  show(ImportModpackDialogHost, {});
  importModpackDialogStore.open('/old.mrpack');
  await settled();
  importModpackDialogStore.open('/new.mrpack');
  await settled();
  // The answers come in reverse order: the newer pack first, then the older one, which must not
  // replace it. The name "New" belongs to the loaded instance, so the field ends up with "New
  // (2)".
  previews.answer('/new.mrpack', packOf('New'));
  await settled();
  previews.answer('/old.mrpack', packOf('Old'));
  await settled();
  expect(nameField().value).toBe('New (2)');
});

test('a pack that is dropped during an import is read after it', async () => {
  const imports = heldAnswers<{ instanceId: string }>();
  fakeApi.answer({
    installation: {
      // Previews are answered at once, with the path minus its slash as the name: "/first" gives
      // "first". Only the imports are held back.
      previewModpackFile: (path) => packOf(path.slice(1)),
      importFromFile: ({ filePath }) => imports.ask(filePath),
    },
  });
  show(ImportModpackDialogHost, {});
  importModpackDialogStore.open('/first');
  await settled();
  press('Import');
  // The second pack arrives while the first import is still pending, and even pressing Close must
  // leave the first pack shown, with its button disabled.
  importModpackDialogStore.open('/second');
  press('Close');
  await settled();
  expect(nameField().value).toBe('first');
  expect(findButton('Starting import')?.disabled).toBe(true);

  imports.answer('/first', { instanceId: 'first' });
  await settled();
  expect(nameField().value).toBe('second');
  press('Import');
  // Follows the press without a wait, so the press must have sent the import request by then;
  // otherwise `answer` would throw.
  imports.answer('/second', { instanceId: 'second' });
  await settled();
  expect(importModpackDialogStore.isOpen).toBe(false);
});

test('a pack that may fetch its mods by a command says that they will be missing', async () => {
  const previewModpackFile = () => ({ ...packOf('Export'), hasLaunchCommand: true });
  fakeApi.answer({ installation: { previewModpackFile } });
  show(ImportModpackDialogHost, {});
  importModpackDialogStore.open('/export.zip');
  await settled();
  expect(dialogText()).toContain('they will be missing');
  // The missing mods are only a warning: the import stays possible.
  expect(findButton('Import')?.disabled).toBe(false);
});

test('a pack without anything to import, and one that vanished, say why', async () => {
  fakeApi.answer({
    installation: {
      previewModpackFile: () => ({
        ...packOf('Export'),
        format: 'mmc',
        importable: false,
        reason: 'no-version',
      }),
    },
  });
  show(ImportModpackDialogHost, {});
  importModpackDialogStore.open('/export.zip');
  await settled();
  expect(dialogText()).toContain('Minecraft version is missing');
  expect(findButton('Import')?.disabled).toBe(true);

  // A preview that throws, unlike one with a reason, shows the error's own message followed by the
  // file name without its folder: "/export.zip" gives "export.zip".
  const previewModpackFile = () => {
    throw new Error('The selected file no longer exists.');
  };
  fakeApi.answer({ installation: { previewModpackFile } });
  importModpackDialogStore.open('/export.zip');
  await settled();
  expect(dialogText()).toContain('The selected file no longer exists. export.zip');

  // Null stands for a file that can't be read as a pack. The button gets its new path from
  // `openFile`, so that needs an answer too.
  fakeApi.answer({
    dialog: { openFile: () => '/other.txt' },
    installation: { previewModpackFile: () => null },
  });
  press('Pick a different file');
  await settled();
  expect(dialogText()).toContain(
    "Could not read this modpack file. Server packs can't be imported",
  );
});

test('an OptiFine installer becomes an instance, or a mod of one that the user picks', async () => {
  fakeApi.answer({
    installation: {
      previewOptifineFile: (path) => ({
        recognized: true,
        mcVersion: '1.20.1',
        edition: 'HD_U_I6',
        optifineVersion: 'OptiFine_1.20.1_HD_U_I6',
        modCompatible: path === '/mod.jar',
        filename: path,
      }),
      importOptifine: () => ({ instanceId: 'optifine' }),
    },
    instances: { initialize: () => [sampleInstance({ gameType: 'forge' })] },
  });
  await instancesStore.initialize();
  show(ImportOptiFineDialogHost, {});
  importOptifineDialogStore.open('/plain.jar');
  await settled();
  expect(findButton('Add to instance')).toBeUndefined();
  press('Install as instance');
  await settled();
  // One inner list per call, holding its arguments. The instance name is made from the Minecraft
  // version in the preview.
  expect(fakeApi.calls('installation.importOptifine')).toMatchObject([
    [{ filePath: '/plain.jar', instanceName: 'OptiFine 1.20.1' }],
  ]);
  expect(importOptifineDialogStore.isOpen).toBe(false);

  importOptifineDialogStore.open('/mod.jar');
  await settled();
  press('Add to instance');
  // Checked without a wait: the press itself closes this dialog and hands the file to the other
  // store.
  expect(importOptifineDialogStore.isOpen).toBe(false);
  expect(addToInstanceStore.payload).toEqual({
    files: [{ path: '/mod.jar', subdir: 'mods' }],
    forgeOnly: true,
  });
});
