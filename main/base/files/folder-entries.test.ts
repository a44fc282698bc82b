/*
 * Checks that the async and the blocking listing agree on the kinds of entries. Both `readdir`
 * calls are replaced so that every entry claims to be a link, and the real items on the disk then
 * decide through `lstat`.
 */
import fs, { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { spyInModules } from '../../../tests/builtin-spies.ts';
import { entriesAtOnce, entriesOf, type FolderEntry } from './folder-entries.ts';

const kindOf = (entry: FolderEntry): string => {
  if (entry.isSymbolicLink()) return 'link';
  return entry.isDirectory() ? 'folder' : 'file';
};

test.each([
  ['entriesOf', entriesOf],
  ['entriesAtOnce', async (folder: string) => entriesAtOnce(folder)],
])('%s tells links from what a cloud keeps in step', async (_, list) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'entries-'));
  writeFileSync(path.join(folder, 'file'), '');
  mkdirSync(path.join(folder, 'folder'));
  symlinkSync(path.join(folder, 'folder'), path.join(folder, 'link'), 'junction');
  // The last name is never created, so `lstat` finds nothing and the entry must stay the link it
  // claimed to be.
  const names = ['file', 'folder', 'link', 'deleted just now'];
  const seemingLink = {
    parentPath: folder,
    isFile: () => false,
    isDirectory: () => false,
    isSymbolicLink: () => true,
  };
  // Reads `names` at each call, so a name that is pushed later shows up in the next listing.
  const listed = () => names.map((name) => ({ ...seemingLink, name })) as never[];
  onTestFinished(() => rmSync(folder, { recursive: true }));
  spyInModules(
    vi.spyOn(fs, 'readdirSync').mockImplementation(listed),
    vi.spyOn(fs.promises, 'readdir').mockImplementation(async () => listed()),
  );
  expect((await list(folder)).map((entry) => [entry.name, kindOf(entry)])).toEqual([
    ['file', 'file'],
    ['folder', 'folder'],
    ['link', 'link'],
    ['deleted just now', 'link'],
  ]);
  // The disk gives no answer about so long a name.
  names.push('x'.repeat(1000));
  await expect(list(folder)).rejects.toThrow('ENAMETOOLONG');
});
