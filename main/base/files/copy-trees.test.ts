import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { copyTrees } from './copy-trees.ts';
import { listFilesRecursive } from './walk.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'trees-'));
  for (const name of ['from/inner', 'shared', 'to']) {
    mkdirSync(path.join(folder, name), { recursive: true });
  }
  writeFileSync(path.join(folder, 'from/inner/a'), 'a');
  writeFileSync(path.join(folder, 'shared/b'), 'b');
});
afterEach(() => rmSync(folder, { recursive: true }));

const inside = (name: string) => path.join(folder, name);
const tree = { source: '', destination: '' };
beforeEach(() => Object.assign(tree, { source: inside('from'), destination: inside('to/copy') }));

it.skipIf(process.platform === 'win32')(
  'copies what links lead to, but not without end',
  async () => {
    symlinkSync(inside('shared'), inside('from/linked'));
    symlinkSync(inside('from'), inside('from/inner/back'));
    symlinkSync(inside('to'), inside('from/inner/target'));
    symlinkSync(inside('nowhere'), inside('from/lost'));
    await copyTrees([tree], { followLinks: true });
    writeFileSync(inside('to/copy/linked/b'), 'changed');
    expect((await listFilesRecursive(tree.destination)).sort()).toEqual(['inner/a', 'linked/b']);
    expect(readFileSync(inside('shared/b'), 'utf8')).toBe('b');
  },
);

it('fails with the reason of the system', async () => {
  const missing = { source: inside('missing'), destination: inside('to/missing') };
  await expect(copyTrees([tree, missing])).rejects.toMatchObject({ code: 'ENOENT' });
  expect(await listFilesRecursive(tree.destination)).toEqual(['inner/a']);
});

it('ends when it is told to', async () => {
  const stopping = new AbortController();
  const copying = copyTrees([tree], { signal: stopping.signal });
  stopping.abort(new Error('Enough'));
  await expect(copying).rejects.toThrow('Enough');
  expect(await listFilesRecursive(tree.destination)).toEqual([]);
});
