/*
 * Checks how version lists are fetched and grouped by game version, and which loader buttons
 * follow from them. The fake back end supplies the lists, except in the last test, which builds
 * them by hand.
 */
import { expect, test, vi } from 'vitest';
import type { GameType } from '../../../bridge/game-types.ts';
import type { ModdedVersionEntry } from '../../../bridge/records/versions.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import {
  fetchAllVersionData,
  fetchModdedVersions,
  LOADER_OPTIONS,
  loaderButtonsFor,
  type ModdedVersionData,
  type ModdedVersions,
} from './version-lists.ts';

/**
 * Holds only the fields that these tests need; the cast hides that the rest are absent.
 */
const build = (minecraft: string, loader: string) =>
  ({ id: `${minecraft}-${loader}`, minecraft, loader }) as ModdedVersionEntry;

test('a source that is down spoils only the list of its own loader', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  fakeApi.answer({
    versions: {
      getModded: (gameType) => {
        // One loader's failure becomes an empty list marked `unavailable`, while the other loaders
        // keep theirs.
        if (gameType === 'quilt') throw new Error('offline');
        return { supportedVersions: ['1.21'], versions: [build('1.21', '0.16')] };
      },
    },
  });
  const { modded } = await fetchAllVersionData();
  expect(modded.get('quilt')).toMatchObject({ unavailable: true, supportedVersions: [] });
  expect(modded.get('forge')?.versionsByMinecraft.get('1.21')).toHaveLength(1);
  expect(logged).toHaveBeenCalledOnce();

  fakeApi.answer({
    versions: {
      // Without the vanilla list the whole fetch fails, unlike with a loader's.
      getVanilla: () => {
        throw new Error('no list');
      },
    },
  });
  await expect(fetchAllVersionData()).rejects.toThrow('no list');
  // Requests for loaders may outlast the rejection and still log, so the spy stays until they have
  // ended.
  await fakeApi.settled();
  logged.mockRestore();
});

test('builds tell which versions of the game a loader supports, the newest first', async () => {
  const versions = [
    build('1.20', 'a'),
    build('1.21', 'a'),
    build('1.20.10', 'a'),
    build('1.20', 'b'),
  ];
  // With no supported versions given, they are taken from the builds: 1.20 has two but is listed
  // once, below 1.20.10.
  fakeApi.answer({ versions: { getModded: () => ({ supportedVersions: [], versions }) } });
  const data = await fetchModdedVersions('fabric');
  expect(data.supportedVersions).toEqual(['1.21', '1.20.10', '1.20']);
  expect(data.versionsByMinecraft.get('1.20')?.map(({ loader }) => loader)).toEqual(['a', 'b']);
});

test.each<[string, string | undefined, GameType, string]>([
  ['before a version is chosen', undefined, 'vanilla', 'Vanilla Fabric Forge NeoForge Quilt'],
  ['one button for the Fabric family', 'b1.7.3', 'vanilla', 'Vanilla Babric Ornithe Quilt'],
  ['a current version', '1.21', 'vanilla', 'Vanilla Fabric NeoForge Quilt'],
  ['the selected loader stays', '1.21', 'forge', 'Vanilla Fabric Forge NeoForge Quilt'],
])('loader buttons: %s', (_, minecraft, selected, expected) => {
  // The maps can stay empty, as the expected buttons need no builds.
  const data = (...supportedVersions: string[]) => ({
    supportedVersions,
    versionsByMinecraft: new Map(),
  });
  // Quilt's list is unavailable, so its button stays in each row. Forge has only 1.20, so at 1.21
  // it shows only when selected.
  const modded: ModdedVersions = new Map<GameType, ModdedVersionData>([
    ['fabric', data('1.21')],
    ['babric', data('b1.7.3')],
    ['ornithe', data('b1.7.3')],
    ['forge', data('1.20')],
    ['neoforge', data('1.21')],
    ['quilt', { ...data(), unavailable: true }],
  ]);
  const buttons = loaderButtonsFor(LOADER_OPTIONS, modded, minecraft, selected);
  expect(buttons.map(({ name }) => name).join(' ')).toBe(expected);
});
