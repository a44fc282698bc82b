/*
 * Tests how content manifests are read and saved, how the instance lock orders changes, and how
 * content paths and free names are worked out. Each test gets a new temporary folder, which stands
 * in for the manifests folder and in some tests for the instance's folder too. It is deleted after
 * the test.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ContentType } from '../../../bridge/records/content.ts';
import { whileScannerIsBusy } from '../../../tests/held-files.ts';
import { withInstanceLock } from '../../core/instance-lock.ts';
import { provideInstances, type Instances } from '../../core/registry.ts';
import {
  contentFolderForFile,
  contentTypeFromPath,
  freeCopyName,
  itemContentFolder,
  itemPath,
} from './content-folders.ts';
import { loadContentManifest, saveContentManifest } from './content-manifest.ts';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'content-'));
  // Only the two members that these tests need are given; the cast hides that the others are
  // absent.
  provideInstances(
    () =>
      ({
        getManifestPath: (id) => path.join(folder, `${id}.json`),
        ensureManifestsDirectory: () => folder,
      }) as Instances,
  );
});
afterEach(() => rmSync(folder, { recursive: true }));

// One entry without a path is enough to make the whole manifest count as damaged.
test.each(['{"content": [', '[]', '{"content": [{"name": "no path"}]}'])(
  'a manifest that holds %j reads as empty, and stays beside the new one',
  (text) => {
    writeFileSync(path.join(folder, 'a.json'), text);
    const manifest = loadContentManifest('a');
    expect(manifest).toEqual({ schemaVersion: 1, content: [] });
    saveContentManifest('a', manifest);
    // The second save finds a good file, which must not be put aside as damaged as well.
    saveContentManifest('a', manifest);
    expect(readdirSync(folder)).toEqual(['a.json', 'a.json.damaged']);
  },
);

test('a manifest is read although a virus scanner holds it for a moment', () => {
  saveContentManifest('a', { schemaVersion: 1, content: [], awayFromModpack: [] });
  const manifest = whileScannerIsBusy(() => loadContentManifest('a'));
  expect(manifest).toHaveProperty('awayFromModpack');
});

test('of several manifest entries for one file, the newest counts', () => {
  const entry = (filePath: string, name: string) => ({ filePath, name, fileHash: {} });
  const content = [
    entry('mods/a.jar', 'old'),
    entry('mods/b.jar', 'b'),
    entry('mods/a.jar', 'new'),
  ];
  writeFileSync(path.join(folder, 'a.json'), JSON.stringify({ schemaVersion: 1, content }));
  // The newest entry also keeps its own place in the list: `b` comes before `new`, although the
  // old entry for `a.jar` stood first.
  expect(loadContentManifest('a').content.map(({ name }) => name)).toEqual(['b', 'new']);
});

test('changes of one instance wait for each other, and a failure stops none', async () => {
  const steps: string[] = [];
  const gate = Promise.withResolvers<void>();
  const first = withInstanceLock('a', async () => {
    await gate.promise;
    steps.push('first');
    throw new Error('failed');
  });
  const second = withInstanceLock('a', () => steps.push('second'));
  // Instance `a` is still held by the gate here. If one lock served all instances, this would wait
  // forever.
  await withInstanceLock('b', () => steps.push('other instance'));
  gate.resolve();
  await expect(first).rejects.toThrow('failed');
  await second;
  expect(steps).toEqual(['other instance', 'first', 'second']);
});

// The number goes before the first dot, so `.jar.disabled` stays whole. A dot at the start doesn't
// begin an ending.
test.each([
  ['a.jar', 'a (2).jar'],
  ['a.jar.disabled', 'a (2).jar.disabled'],
  ['README', 'README (2)'],
  ['.hidden', '.hidden (2)'],
])('a copy beside %j is named %j', (taken, free) => {
  expect(freeCopyName(folder, taken)).toBe(taken);
  // A folder takes the name just as a file would.
  mkdirSync(path.join(folder, taken));
  expect(freeCopyName(folder, taken)).toBe(free);
  // The name is only chosen; nothing is created under it.
  expect(existsSync(path.join(folder, free))).toBe(false);
});

// A subfolder is kept only if the path really lies in the type's folder. `mods/../x.jar` leaves it
// again, so the plain `mods` is the answer.
test.each<[string, ContentType, string]>([
  ['mods/extra/x.jar', 'mod', 'mods/extra'],
  ['mods/x.jar', 'mod', 'mods'],
  ['other/x.jar', 'mod', 'mods'],
  ['mods/../x.jar', 'mod', 'mods'],
])('the folder of %s as a %s is %s', (filePath, type, expected) => {
  expect(itemContentFolder(filePath, type)).toBe(expected);
});

test('a path tells the type of content, and may not lead out of the instance', () => {
  expect(contentTypeFromPath('saves/My World')).toBe('world');
  // Outside the known folders the type falls back to `mod`, even for a zip file.
  expect(contentTypeFromPath('config/x.zip')).toBe('mod');
  expect(contentFolderForFile(undefined, 'Pack.ZIP')).toBe('resourcepacks');
  expect(itemPath({ directory: folder }, { filePath: 'mods/a.jar' })).toBe(
    path.join(folder, 'mods', 'a.jar'),
  );
  // The `.` is refused as well: it means the instance's folder itself, not an item in it.
  for (const filePath of ['../a.jar', '.', '/etc/passwd']) {
    expect(() => itemPath({ directory: folder }, { filePath })).toThrow('outside the instance');
  }
});
