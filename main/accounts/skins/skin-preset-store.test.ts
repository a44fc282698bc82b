/*
 * Tests the store of saved looks on real files, in a new temporary folder for each test. The store
 * reads its index only when constructed, so opening a second one on the same folder plays the
 * launcher's next start. A counter replaces the clock and gives successive changes different,
 * rising times. The pictures are plain text, which works because the store hashes and writes bytes
 * without checking that they are a PNG.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { PresetCape, SkinPreset } from '../../../bridge/records/skins.ts';
import { textureIdOf } from './skin-picture.ts';
import { SkinPresetStore } from './skin-preset-store.ts';

const alex = 'a'.repeat(32);
const steve = 'b'.repeat(32);
const [red, blue] = [Buffer.from('a red skin'), Buffer.from('a blue skin')];
const look = { variant: 'slim', cape: { mode: 'keep' } } as const;

let folder: string;
let now: number;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'presets-'));
  now = 1;
});
afterEach(() => rmSync(folder, { recursive: true }));

const indexFile = () => path.join(folder, 'presets.json');
const pictureFolder = () => path.join(folder, 'pictures');
const pictures = () => readdirSync(pictureFolder()).sort();
const open = () =>
  new SkinPresetStore({
    indexFile: indexFile(),
    pictureFolder: pictureFolder(),
    now: () => now++,
  });

function add(store: SkinPresetStore, bytes = red, cape: PresetCape = { mode: 'none' }): SkinPreset {
  // The result is null only for a full account, so the assertion holds while this one has fewer
  // than 200 looks.
  return store.create(alex, { bytes, variant: 'classic', cape })!;
}

it('keeps looks in their order across runs', () => {
  const store = open();
  // One dash after the eighth character. The look must still be found by the plain id below.
  const dashed = alex.replace(/^(.{8})/, '$1-');
  const first = store.create(dashed, {
    bytes: red,
    name: ' Sunday ',
    variant: 'slim',
    cape: { mode: 'id', id: 'pine' },
  });
  const second = add(store, blue);
  expect(first).toMatchObject({ name: 'Sunday', textureId: textureIdOf(red), order: 0 });
  // An unknown id still takes up its position: the second look gets 0, the unknown one would get
  // 1000, and the first gets 2000. The look added next therefore gets 3000.
  store.reorder(alex, [second.id, 'unknown', first!.id]);
  expect(add(store).order).toBe(3000);
  const next = open();
  expect(next.list(alex).map(({ order }) => order)).toEqual([0, 2000, 3000]);
  // Only the order differs from what was created, so reordering must leave the time of the last
  // update alone.
  expect(next.list(alex)[1]).toEqual({ ...first, order: 2000 });
  expect(next.getTexture(alex, second.id)).toEqual(blue);
  expect(next.get(steve, second.id)).toBeNull();
});

it('keeps one file for a picture as long as a look needs it', () => {
  const store = open();
  // Two accounts, the same bytes: both looks name one file, which must outlive the removal of the
  // first look.
  const [one, other] = [add(store), store.create(steve, { ...look, bytes: red })!];
  expect(pictures()).toEqual([one.file]);
  store.remove(alex, one.id);
  expect(pictures()).toEqual([other.file]);
  // No variant is given, so "slim" must stay. The red picture loses its last look here and must
  // go.
  const changed = store.update(steve, other.id, { bytes: blue, name: ' New ' });
  expect(changed).toMatchObject({ name: 'New', variant: 'slim', textureId: textureIdOf(blue) });
  expect(pictures()).toEqual([changed!.file]);
  expect(store.remove(steve, other.id)).toBe(true);
  expect(store.remove(steve, other.id)).toBe(false);
  expect(pictures()).toEqual([]);
});

it('fails to add a look that can’t be saved', () => {
  const store = open();
  // A folder stands where the new index is written.
  mkdirSync(`${indexFile()}.tmp`);
  expect(() => add(store)).toThrow();
  // The list stays empty because the store replaces its looks in memory only after the index is
  // written.
  expect(store.list(alex)).toEqual([]);
});

it('holds 200 looks for each account', () => {
  const store = open();
  for (let i = 0; i < 200; i++) add(store);
  expect(store.create(alex, { ...look, bytes: red })).toBeNull();
  expect(store.create(steve, { ...look, bytes: red })).not.toBeNull();
});

// "keep" fits whatever cape is worn, "none" fits only no cape, and "id" fits only that very cape.
it.each<[PresetCape, string | null, boolean]>([
  [{ mode: 'keep' }, 'pine', true],
  [{ mode: 'keep' }, null, true],
  [{ mode: 'none' }, 'pine', false],
  [{ mode: 'none' }, null, true],
  [{ mode: 'id', id: 'pine' }, 'pine', true],
  [{ mode: 'id', id: 'pine' }, null, false],
])('finds a look with the cape %j by the worn cape %j: %s', (cape, capeId, isFound) => {
  const store = open();
  const preset = add(store, red, cape);
  const worn = { textureId: preset.textureId, variant: 'classic', capeId } as const;
  expect(store.findMatching(alex, worn)).toEqual(isFound ? preset : null);
  expect(store.findMatching(alex, { ...worn, variant: 'slim' })).toBeNull();
});

describe('pictures that no look needs', () => {
  // Changes the live index only. The copy beside it stays as the store left it.
  const damage = (change: (index: { version: number; presets: object[] }) => void): void => {
    const index = JSON.parse(readFileSync(indexFile(), 'utf8'));
    change(index);
    writeFileSync(indexFile(), JSON.stringify(index));
  };

  // The copy was made before the second look was added, so falling back to it leaves 1. A newer
  // version still yields both looks, while an entry with an unknown variant or an unsafe file name
  // is dropped alone.
  it.each<[string, () => void, { swept: boolean; left: number }]>([
    ['good', () => {}, { swept: true, left: 2 }],
    ['missing', () => rmSync(indexFile()), { swept: false, left: 1 }],
    ['damaged', () => writeFileSync(indexFile(), '{'), { swept: false, left: 1 }],
    ['newer', () => damage((index) => (index.version = 3)), { swept: false, left: 2 }],
    [
      'partly unknown',
      () => damage((index) => Object.assign(index.presets[0]!, { variant: 'wide' })),
      { swept: false, left: 1 },
    ],
    [
      'leading out of its folder',
      () => damage((index) => Object.assign(index.presets[0]!, { file: '../presets.json' })),
      { swept: false, left: 1 },
    ],
  ])('go at the next start only if the index is good: %s', (_name, change, { swept, left }) => {
    const store = open();
    add(store);
    add(store, blue);
    writeFileSync(path.join(pictureFolder(), 'stray.png'), 'x');
    change();
    // A damaged or missing index is read from the copy before the last change.
    expect(open().list(alex)).toHaveLength(left);
    // Red, blue and the stray file make 3. A sweep removes just the stray one.
    expect(pictures()).toHaveLength(swept ? 2 : 3);
  });

  it('stay when neither the index nor its copy can be read', () => {
    mkdirSync(pictureFolder());
    writeFileSync(path.join(pictureFolder(), 'stray.png'), 'x');
    writeFileSync(indexFile(), '{');
    const store = open();
    expect(store.list(alex)).toEqual([]);
    add(store);
    // Counted before the store is opened again, because by then the index has been written anew
    // and a sweep is possible.
    expect(pictures()).toHaveLength(2);
    expect(open().list(alex)).toHaveLength(1);
  });
});

it('takes over the saved skins of older versions, newest first', () => {
  const saved = (addedAt: number, more = {}) => ({
    id: textureIdOf(red),
    accountUuid: alex,
    file: `${textureIdOf(red)}.png`,
    variant: 'slim',
    addedAt,
    ...more,
  });
  const skins = [saved(10), saved(30, { name: ' Old ' }), saved(20, { capeId: 'pine' })];
  writeFileSync(indexFile(), JSON.stringify({ skins }));
  const presets = open().list(alex);
  expect(presets).toMatchObject([
    { createdAt: 30, order: 0, name: 'Old', cape: { mode: 'keep' } },
    { createdAt: 20, order: 1000, name: '', cape: { mode: 'id', id: 'pine' } },
    { createdAt: 10, order: 2000, name: '', cape: { mode: 'keep' } },
  ]);
  // Converted looks get random ids, so equal lists prove that the second start read the converted
  // file and did not convert again.
  expect(open().list(alex)).toEqual(presets);
});
