/*
 * Tests the parts of the files tab: the choice of icons, the folder listing, the drop area and the
 * rename dialog. The icons and the listing are tested without a component, the other two are shown
 * in the document and driven by events. `fakeApi` answers in place of the backend, so its answers
 * are set before the code that asks for them runs.
 */
import { createRawSnippet } from 'svelte';
import { expect, test, vi } from 'vitest';
import type { FileEntry } from '../../../bridge/records/instance-files.ts';
import { alertDialogStore } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { findButton, press, show } from '../../base/testing/shown-components.ts';
import { fileIconFor } from './file-icons.ts';
import { FileListing } from './file-listing.svelte.ts';
import FileDropArea from './FileDropArea.svelte';
import RenameFileDialog from './RenameFileDialog.svelte';

function entry(name: string, fields: Partial<FileEntry> = {}): FileEntry {
  return { name, isDirectory: false, size: 1, modifiedAt: '2026-01-01T00:00:00.000Z', ...fields };
}

// Each name is compared with a plainer one rather than with an icon component. The last two rows,
// with a leading and a trailing dot, fall back to the icon of a name without an ending.
test.each([
  ['config.JSON.disabled', 'a.toml', true],
  ['archive.TAR', 'a.jar', false],
  ['level.dat_old', 'r.0.0.mca', false],
  ['.gitignore', 'README', false],
  ['name.', 'README', false],
])('%s has the icon of %s', (name, alike, disabled) => {
  expect(fileIconFor(name)).toEqual({ icon: fileIconFor(alike).icon, disabled });
});

test('folders stay above files, whichever way these are sorted', async () => {
  const entries = [
    entry('saves', { isDirectory: true, size: 1 }),
    entry('mods', { isDirectory: true, size: 2 }),
    entry('b.txt', { size: 30 }),
    entry('a.txt', { size: 70 }),
    entry('c.txt', { size: 30, modifiedAt: '2026-02-01T00:00:00.000Z' }),
  ];
  fakeApi.answer({ instances: { listFiles: () => entries } });
  const listing = new FileListing('meadow');
  await fakeApi.settled();
  const { table } = listing;
  const names = () => table.rows.map(({ name }) => name).join(' ');
  expect(names()).toBe('mods saves a.txt b.txt c.txt');
  // Sorting by the same column again turns the order round. Another column starts upwards: by size
  // 1, 2 for the folders, then 30, 30, 70 for the files.
  table.sortBy('name');
  expect(names()).toBe('saves mods c.txt b.txt a.txt');
  table.sortBy('size');
  expect(names()).toBe('saves mods b.txt c.txt a.txt');
  table.sortBy('size');
  expect(names()).toBe('mods saves a.txt b.txt c.txt');
  // Both folders and two of the files share one time, so they keep the order in which `listFiles`
  // gave them.
  table.sortBy('modified');
  expect(names()).toBe('saves mods b.txt a.txt c.txt');

  expect(listing.totalSize).toBe(130);
  table.filter = ' A.T ';
  expect([names(), listing.totalSize]).toEqual(['a.txt', 70]);
});

test('only the folder on show is listed, however late the others answer', async () => {
  const answers = new Map<string, () => void>();
  fakeApi.answer({
    instances: {
      listFiles: (_, folder = '') =>
        new Promise((resolve) => answers.set(folder, () => resolve([entry(`in ${folder}`)]))),
    },
  });
  const listing = new FileListing('meadow');
  void listing.open('config');
  void listing.open('config/deep');
  // Three requests wait: one from the constructor for '', and one for each `open`. They are
  // answered newest first, so the outdated answers arrive last and would replace the right rows if
  // they were accepted.
  await vi.waitFor(() => expect(answers.size).toBe(3));
  answers.get('config/deep')!();
  answers.get('config')!();
  answers.get('')!();
  await fakeApi.settled();
  expect(listing.table.rows.map((each) => listing.pathOf(each))).toEqual([
    'config/deep/in config/deep',
  ]);
  expect(listing.parent).toBe('config');
});

test('whoever drops files whose names are taken reads that nothing was replaced', async () => {
  fakeApi.answer({
    instances: { importFiles: () => ({ imported: 2, errors: [], renamed: ['mods (1)'] }) },
  });
  const children = createRawSnippet(() => ({ render: () => '<p>The list</p>' }));
  const props = { instanceId: 'meadow', folder: '', isImporting: false, onImported: () => {} };
  show(FileDropArea, { ...props, children });
  const dataTransfer = { types: ['Files'], files: [new File([], 'mods'), new File([], 'a.txt')] };
  // A plain event with `dataTransfer` added stands in for the drag event. It has to bubble, as
  // it's sent to the child and handled by the area around it.
  const event = new Event('drop', { bubbles: true, cancelable: true });
  document.querySelector('p')!.dispatchEvent(Object.assign(event, { dataTransfer }));
  await fakeApi.settled();
  expect(alertDialogStore.type).toBe('warning');
  expect(alertDialogStore.message).toBe(
    '2 of 2 item(s) added to this folder\n' +
      'Some names were taken, so nothing was replaced. New names: mods (1)',
  );
});

test('an invalid new name can’t be sent, and a refused one shows the reason', async () => {
  const onConfirm = vi.fn().mockRejectedValue(new Error('That name is taken'));
  const props = { isOpen: true, originalName: 'a.txt', isDirectory: false, onClose: () => {} };
  show(RenameFileDialog, { ...props, onConfirm });
  const field = document.querySelector('input')!;
  const type = async (text: string) => {
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
    await fakeApi.settled();
  };
  // In turn: the unchanged name, a blank one, the parent folder, and names with either path
  // separator.
  for (const name of ['a.txt', ' ', '..', 'a/b', String.raw`a\b`]) {
    await type(name);
    expect([name, findButton('Rename')!.disabled]).toEqual([name, true]);
  }
  await type(' b.txt ');
  press('Rename');
  await fakeApi.settled();
  expect(onConfirm).toHaveBeenCalledExactlyOnceWith('b.txt');
  expect(document.querySelector('[role=alert]')!.textContent).toMatch(
    /Rename failed\s+That name is taken/,
  );
});
