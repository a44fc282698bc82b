/*
 * Exercises `VersionChoice` through its public members, against faked version lists. A new choice
 * is created and loaded before each test. The lists include a snapshot and an old beta, a local
 * version with the same id as an official one, Fabric relatives that support different versions of
 * the game, and a loader whose list can't be fetched.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { GameType } from '../../../bridge/game-types.ts';
import type { ModdedVersionList, VersionType } from '../../../bridge/records/versions.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { VersionChoice } from './version-choice.svelte.ts';

const version = (id: string, type: VersionType = 'release', url = '') => ({
  id,
  type,
  url,
  time: '',
  releaseTime: '',
});

/** Two builds for each version of the game, of which the second is recommended. */
function loaderList(loader: string, ...supportedVersions: string[]): ModdedVersionList {
  // Ids are made of loader, build and game version, as in "fabric-1.9-1.21". The recommended build
  // comes second, so code that simply took the first would be caught with 2.0.
  return {
    supportedVersions,
    versions: supportedVersions.flatMap((minecraft) =>
      ['2.0', '1.9'].map((build) => ({
        ...version(`${loader}-${build}-${minecraft}`),
        minecraft,
        mcversion: minecraft,
        loader: build,
        recommended: build === '1.9',
        installMethod: 0 as const,
      })),
    ),
  };
}

/**
 * A loader without an entry here gets an empty list, so it supports no version; forge throws
 * before this is looked up.
 */
const LISTS: Partial<Record<GameType, ModdedVersionList>> = {
  fabric: loaderList('fabric', '1.21', '1.20'),
  'legacy-fabric': loaderList('legacy', '1.8'),
  babric: loaderList('babric', 'b1.7.3'),
  neoforge: loaderList('neoforge', '1.21'),
};

let choice: VersionChoice;

beforeEach(async () => {
  // The failing forge list is logged on each load, which would clutter the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  fakeApi.answer({
    versions: {
      getVanilla: () => ({
        latest: { release: '1.21', snapshot: '25w01a' },
        versions: [
          version('25w01a', 'snapshot'),
          version('1.21'),
          version('1.20'),
          version('1.8'),
          version('b1.7.3', 'old_beta'),
        ],
      }),
      getLocal: () => [
        version('My client', 'custom', 'local:My client'),
        // Brought by a pack, which may call it as it likes.
        version('1.20', 'release', 'local:1.20'),
      ],
      getModded: (gameType) => {
        if (gameType === 'forge') throw new Error('The list is down');
        return LISTS[gameType as GameType] ?? loaderList(gameType);
      },
    },
  });
  choice = new VersionChoice();
  await choice.load();
});

const listed = () => choice.versionOptions.map(({ label }) => label);

test('snapshots, old and local versions are listed when asked for, or chosen', () => {
  expect(listed()).toEqual(['1.21', '1.20', '1.8']);
  choice.chooseVersion('25w01a');
  expect(listed()).toEqual(['25w01a', '1.21', '1.20', '1.8']);
  choice.chooseVersion('1.20');
  // There is both an official and a local 1.20, and the official one has to win.
  expect(choice.entry!.url).not.toMatch('local:');
  choice.showAll = true;
  // The local 1.20 is absent even now that everything is shown, so the id appears once.
  expect(listed()).toEqual(['My client', '25w01a', '1.21', '1.20', '1.8', 'b1.7.3']);
});

// With fabric, b1.7.3 moves to a relative, while 25w01a is in no list and ends at vanilla. Forge
// is kept for 1.20 because its list is unavailable, so nothing rules the version out.
test.each([
  ['fabric', '1.20', 'fabric'],
  ['fabric', 'b1.7.3', 'babric'],
  ['legacy-fabric', '1.21', 'fabric'],
  ['fabric', '25w01a', 'vanilla'],
  ['neoforge', '1.21', 'neoforge'],
  ['neoforge', '1.20', 'vanilla'],
  ['forge', '1.20', 'forge'],
  ['fabric', 'My client', 'vanilla'],
] as const)('with %s, the version %s leads to %s', (loader, minecraftVersion, expected) => {
  // No version is chosen yet, so `supports` accepts each of these loaders. In the reverse order,
  // unsupported pairs would be refused here already.
  choice.chooseLoader(loader);
  choice.chooseVersion(minecraftVersion);
  expect(choice.loader).toBe(expected);
});

test('the recommended build is installed unless another one is chosen', () => {
  choice.chooseVersion('1.21');
  expect(choice.entry).toMatchObject({ id: '1.21' });
  choice.chooseLoader('fabric');
  expect(choice.entry).toMatchObject({ id: 'fabric-1.9-1.21', loader: '1.9' });
  choice.chooseLoaderVersion('fabric-2.0-1.21');
  expect(choice.entry).toMatchObject({ loader: '2.0' });
  // The new version drops the chosen build 2.0, so the recommended 1.9 applies again.
  choice.chooseVersion('1.20');
  expect(choice.entry).toMatchObject({ id: 'fabric-1.9-1.20' });
  choice.chooseVersion('My client');
  expect(choice.entry).toMatchObject({ url: 'local:My client' });
});

test('a loader whose list is missing stays on offer, but can’t be installed', () => {
  choice.chooseVersion('1.21');
  choice.chooseLoader('forge');
  expect(choice.isLoaderUnavailable).toBe(true);
  expect(choice.hasLoaderVersions).toBe(false);
  expect(choice.entry).toBeUndefined();
});

test('lists that were requested before a reset are dropped', async () => {
  // Not awaited, so that the reset happens while the lists are still being fetched.
  const load = choice.load();
  choice.reset({ minecraftVersion: '1.20', loader: 'fabric' });
  await load;
  // The first load has finished by now, but its number is outdated and its lists were dropped.
  expect(listed()).toEqual([]);
  await choice.load();
  // The version and loader given to `reset` outlast the load and are matched against the new
  // lists.
  expect(choice.entry).toMatchObject({ id: 'fabric-1.9-1.20' });
});
