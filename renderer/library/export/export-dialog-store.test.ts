/*
 * Checks which files an export selects at first, how folders and their entries affect each other,
 * and how answers and failures reach the dialog. The first tests use a new store that has already
 * opened on the same three folders: one selected, one not, and one empty. The failure test uses
 * the shared store instead, because that is the one the dialog component reads.
 */
import { beforeEach, expect, test } from 'vitest';
import type { ExportCandidate } from '../../../bridge/records/pack-export.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleInstance } from '../../base/testing/sample-records.ts';
import { press, settled, show } from '../../base/testing/shown-components.ts';
import { ExportDialogStore, exportDialogStore } from './export-dialog-store.svelte.ts';
import ExportInstanceDialog from './ExportInstanceDialog.svelte';

const entry = (path: string, fields: Partial<ExportCandidate> = {}): ExportCandidate => ({
  path,
  kind: 'file',
  size: 100,
  defaultChecked: true,
  tracked: false,
  ...fields,
});

const mods = entry('mods', {
  kind: 'dir',
  size: 200,
  children: [entry('mods/own.jar'), entry('mods/known.jar', { tracked: true })],
});
/**
 * The entries are marked as selected by default, but their folder isn't, and the folder wins: both
 * start out deselected.
 */
const saves = entry('saves', {
  kind: 'dir',
  size: 200,
  defaultChecked: false,
  children: [entry('saves/A'), entry('saves/B')],
});
/**
 * Without entries, a folder is selected by its own mark and is listed by its own path.
 */
const empty = entry('empty', { kind: 'dir', size: 0, children: [] });

let store: ExportDialogStore;

const preview = (candidates: ExportCandidate[]) => ({
  exportable: true,
  defaultName: '',
  candidates,
});

beforeEach(async () => {
  fakeApi.answer({
    instances: { exportTarnpackPreview: () => preview([mods, saves, empty]) },
  });
  store = new ExportDialogStore();
  await store.open(sampleInstance());
});

test('worlds are not selected at first, and files that can be downloaded don’t add to the size', () => {
  expect(store.selectedPaths).toEqual(['mods', 'empty']);
  // Of the two selected mods, 100 bytes each, the tracked one isn't counted; the empty folder adds
  // 0.
  expect(store.selectedSize).toBe(100);
  expect([store.allChecked, store.someChecked]).toEqual([false, true]);
});

test('a folder is exported as a whole, or by its chosen parts', () => {
  store.toggleCandidate(saves.children![0]!, true);
  store.toggleCandidate(mods.children![0]!, false);
  expect(store.selectedPaths).toEqual(['mods/known.jar', 'saves/A', 'empty']);
  expect(store.isIndeterminate(saves)).toBe(true);
  // With both entries selected, the folder's one path replaces theirs.
  store.toggleCandidate(saves.children![1]!, true);
  expect(store.selectedPaths).toEqual(['mods/known.jar', 'saves', 'empty']);
  store.toggleAll(false);
  expect([store.hasSelection, store.someChecked]).toEqual([false, false]);
});

test('only the preview of the instance on screen is shown', async () => {
  const answers = new Map<string, (answer: ReturnType<typeof preview>) => void>();
  fakeApi.answer({
    instances: {
      exportTarnpackPreview: (id) => new Promise((resolve) => answers.set(id, resolve)),
    },
  });
  const openings = ['a', 'b'].map((id) => store.open(sampleInstance({ id })));
  // The later opening is answered first. The answer for `a` then belongs to opening 2 of 3,
  // counting the one in `beforeEach`, and is dropped.
  answers.get('b')!(preview([mods]));
  answers.get('a')!(preview([saves]));
  await Promise.all(openings);
  expect(store.candidates).toEqual([mods]);
  expect(store.loading).toBe(false);
});

test.each([
  ['ENOSPC', 'ENOSPC: no space left on device, write', 'enough free space'],
  ['FILE_NAME', 'config/aux.json', 'Rename the file, or leave it out of the pack: config/aux.json'],
])('%s is told in words that players know', async (code, error, text) => {
  fakeApi.answer({
    instances: { exportTarnpack: () => ({ success: false, skipped: [], error, code }) },
  });
  await exportDialogStore.open(sampleInstance());
  show(ExportInstanceDialog, {});
  press('Export');
  await settled();
  expect(document.querySelector('[role=alert]')!.textContent).toContain(text);
  exportDialogStore.close();
});
