/*
 * Checks three steps that platform data goes through: turning raw Modrinth and CurseForge records
 * into the launcher's own, choosing a version among them, and keeping answers for a time. The
 * records are written out here and the cache gets a clock that is moved by hand, so no test needs
 * the network or has to wait. Where `toMatchObject` is used, fields that aren't named may have any
 * value.
 */
import { expect, test } from 'vitest';
import type { ProjectVersion } from '../../../bridge/records/content.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import {
  curseforgeLoaderTypeFor,
  extractVersionNumber,
  mapCurseforgeFile,
  mapCurseforgeProject,
} from './curseforge-records.ts';
import {
  mapModrinthProject,
  mapModrinthSearchHit,
  mapModrinthVersion,
} from './modrinth-records.ts';
import { TtlCache } from './response-cache.ts';
import {
  filterVersionsByLoaders,
  pickInstanceVersion,
  pickNewerEligibleVersion,
} from './version-choice.ts';

const modrinthBase = {
  slug: 'lanterns',
  project_type: 'mod',
  title: 'Lanterns',
  description: 'Light',
  downloads: 5,
  categories: ['decoration'],
};

test('data packs are recognised among the mods of Modrinth', () => {
  const hit = {
    ...modrinthBase,
    project_id: 'AABBCCDD',
    author: 'ada',
    follows: 1,
    versions: ['1.21'],
    date_created: '2024-01-01T00:00:00Z',
    date_modified: '2024-01-02T00:00:00Z',
  };
  // The record itself says "mod" in both calls. The type that was searched for decides, and
  // without one `project_type` stands.
  expect(mapModrinthSearchHit(hit, 'datapack')).toMatchObject({ type: 'datapack', author: 'ada' });
  expect(mapModrinthSearchHit(hit).type).toBe('mod');

  const project = {
    ...modrinthBase,
    id: 'AABBCCDD',
    followers: 1,
    game_versions: [],
    published: '',
    updated: '',
  };
  // A full project is judged by its loaders instead: "datapack" alone makes it a data pack, but
  // beside a real loader such as "fabric" it stays a mod.
  const typeWith = (loaders: string[]) => mapModrinthProject({ ...project, loaders }).type;
  expect(typeWith(['datapack'])).toBe('datapack');
  expect(typeWith(['fabric', 'datapack'])).toBe('mod');
});

test('pictures of a Modrinth project come as addresses or as objects', () => {
  const { gallery, featuredGallery } = mapModrinthProject({
    ...modrinthBase,
    id: 'AABBCCDD',
    followers: 1,
    game_versions: [],
    loaders: [],
    published: '',
    updated: '',
    icon_url: null,
    gallery: [
      'https://pictures/a.png',
      '',
      { url: 'https://pictures/b.png', raw_url: 'https://pictures/b-raw.png' },
      { url: 'https://pictures/c.png', raw_url: null, featured: true },
    ],
  });
  // Four entries give three pictures, since the empty address is dropped. A plain address serves
  // as both sizes; an object gives `raw_url` as the full size, or `url` again when that is null.
  expect(gallery).toEqual([
    { thumbnail: 'https://pictures/a.png', full: 'https://pictures/a.png' },
    { thumbnail: 'https://pictures/b.png', full: 'https://pictures/b-raw.png' },
    { thumbnail: 'https://pictures/c.png', full: 'https://pictures/c.png' },
  ]);
  expect(featuredGallery).toBe('https://pictures/c.png');
});

test('a dependency of a Modrinth version names a project, a version or both', () => {
  const { dependencies } = mapModrinthVersion({
    id: 'v1',
    project_id: 'p1',
    name: '',
    version_number: '1',
    version_type: 'odd',
    game_versions: [],
    loaders: [],
    files: [],
    dependencies: [
      { project_id: 'p2', dependency_type: 'required' },
      { project_id: null, version_id: 'v3', dependency_type: 'embedded' },
      { project_id: null, version_id: null, dependency_type: 'required' },
    ],
    downloads: 0,
    date_published: '',
  });
  // The third dependency names neither a project nor a version, so nothing could be looked up and
  // it is left out. `toEqual` treats a missing key like an undefined one but not like null, so the
  // first needs `versionId: null`. The unknown `version_type` must not make the mapping throw.
  expect(dependencies).toEqual([
    { projectId: 'p2', versionId: null, type: 'required' },
    { versionId: 'v3', type: 'embedded' },
  ]);
});

test('the labels of a CurseForge file are versions and loaders', () => {
  const version = mapCurseforgeFile({
    id: 11,
    modId: 7,
    displayName: 'Lanterns v1.4.2 fix',
    fileName: 'lanterns.jar',
    releaseType: 2,
    fileDate: '2024-01-01T00:00:00Z',
    fileLength: 9,
    downloadCount: 1,
    downloadUrl: null,
    gameVersions: ['1.20.1', 'Forge', 'Rift', 'Client'],
    hashes: [{ algo: 2, value: 'abc' }],
    dependencies: [{ modId: 8, relationType: 3 }],
  });
  // "Client" is neither a version nor a loader and must show up in neither list. The numbers
  // become words here: release type 2 is a beta, relation 3 is required and hash 2 is MD5. Project
  // ids become strings, 8 turning into '8'.
  expect(version).toMatchObject({
    gameVersions: ['1.20.1'],
    loaders: ['forge', 'rift'],
    versionNumber: '1.4.2',
    releaseType: 'beta',
    files: [{ url: null, hashes: { md5: 'abc' } }],
    dependencies: [{ projectId: '8', type: 'required' }],
  });
});

test('a CurseForge project may lack most things', () => {
  const project = mapCurseforgeProject({
    id: 7,
    slug: 'lanterns',
    classId: 6945,
    name: 'Lanterns',
    summary: '',
    authors: [],
    logo: null,
    downloadCount: 0,
    categories: [],
    latestFilesIndexes: [
      { fileId: 1, gameVersion: '1.20.1', modLoader: 6 },
      { fileId: 1, gameVersion: 'Forge' },
      { fileId: 1, gameVersion: '1.20', modLoader: 6 },
    ],
    links: { wikiUrl: '' },
    dateCreated: '',
    dateModified: '',
    allowModDistribution: false,
  });
  // Three index entries give two versions and one loader: the label "Forge" isn't taken for a game
  // version, and loader 6, which occurs twice, is listed once.
  expect(project).toMatchObject({
    type: 'datapack',
    gameVersions: ['1.20.1', '1.20'],
    loaders: ['neoforge'],
    allowDistribution: false,
  });
  // An empty link counts as no link.
  expect(project.wikiUrl).toBeUndefined();
});

// A loader without a number is passed over, so "Fabric" decides although it comes second, and its
// capital letter doesn't matter. If no loader has a number, the result is undefined rather than 0.
test.each([
  [['liteloader', 'Fabric'], 4],
  [['liteloader'], undefined],
  [[], undefined],
])('the loaders %j have the number %j on CurseForge', (loaders, type) => {
  expect(curseforgeLoaderTypeFor(loaders)).toBe(type);
});

// A number is cut out of a name with spaces around it, and a leading "v" is dropped. The fourth
// name holds two numbers and is kept whole, as is a name of nothing but spaces.
test.each([
  ['1.2.3', '1.2.3'],
  ['v2.0-beta', '2.0-beta'],
  ['Some Mod v1.4.2 fix', '1.4.2'],
  ['somemod-1.20.1-3.0', 'somemod-1.20.1-3.0'],
  ['   ', '   '],
])('the version number in %j is %j', (name, number) => {
  expect(extractVersionNumber(name)).toBe(number);
});

/**
 * A release for 1.21 that names no loader, and so fits any. Versions made here share one date
 * unless a test sets another, so a test about age must set it.
 */
function versionOf(fields: Partial<ProjectVersion>): ProjectVersion {
  return {
    id: 'a',
    projectId: 'p',
    name: '',
    versionNumber: '',
    releaseType: 'release',
    gameVersions: ['1.21'],
    loaders: [],
    files: [],
    dependencies: [],
    downloadCount: 0,
    datePublished: '2024-01-01T00:00:00Z',
    ...fields,
  };
}

test('only a newer version of an allowed kind is an update', () => {
  const release = versionOf({ id: 'release' });
  const beta = versionOf({
    id: 'beta',
    releaseType: 'beta',
    datePublished: '2024-02-01T00:00:00Z',
  });
  const pick = (installed: string, allowPrereleases: boolean) =>
    pickNewerEligibleVersion([release, beta], installed, { allowPrereleases })?.id;
  // The newest allowed version is the release of January, which is older than the installed beta:
  // going back isn't an update.
  expect(pick('beta', false)).toBeUndefined();
  // Here the newest allowed version is the installed one itself.
  expect(pick('release', false)).toBeUndefined();
  expect(pick('release', true)).toBe('beta');
  // When the installed version isn't in the list, its age is unknown, and the newest allowed
  // version is offered.
  expect(pick('unlisted', false)).toBe('release');
});

test('a release is installed rather than a newer beta, if it fits', () => {
  const fabric = versionOf({ id: 'fabric', loaders: ['Fabric'] });
  const beta = versionOf({
    id: 'beta',
    releaseType: 'beta',
    datePublished: '2024-02-01T00:00:00Z',
  });
  const forge = versionOf({ id: 'forge', loaders: ['forge'] });
  const all = [fabric, beta, forge];
  // The beta names no loader, so it fits as well and is a month newer, yet the release wins.
  // "Fabric" and "fabric" count as the same.
  expect(pickInstanceVersion(all, '1.21', ['fabric'])?.id).toBe('fabric');
  // No release fits Quilt, so the newest version of any kind is taken, which is the beta.
  expect(pickInstanceVersion(all, '1.21', ['quilt'])?.id).toBe('beta');
  // An empty list of loaders keeps all three, but none of them is for 1.20.
  expect(pickInstanceVersion(all, '1.20', [])).toBeUndefined();
  expect(filterVersionsByLoaders(all)).toHaveLength(3);
});

test('the cache keeps an answer until it expires, and drops the oldest when it is full', () => {
  const clock = new ManualClock();
  const cache = new TtlCache(clock);
  cache.set('list:a:1', 1, 1000);
  cache.set('list:ab:1', 2, 5000);
  clock.advance(1000);
  // An answer is still good at exactly its lifetime, 1000 ms, and gone one millisecond later.
  expect(cache.get('list:a:1')).toBe(1);
  clock.advance(1);
  expect(cache.get('list:a:1')).toBeNull();

  cache.set('list:a:2', 3, 1000);
  // The colon at the end of the prefix keeps "list:ab:1" from being removed along with project
  // "a".
  cache.invalidatePrefix('list:a:');
  expect([cache.get('list:a:2'), cache.get('list:ab:1')]).toEqual([null, 2]);
  // One entry is left before the loop, so 499 more fill the cache to its limit of 500. The last
  // one pushes out just the oldest, "list:ab:1", which hasn't expired yet; "more:0" stays.
  for (let n = 0; n < 500; n++) cache.set(`more:${n}`, n, 5000);
  expect([cache.get('list:ab:1'), cache.get('more:0')]).toEqual([null, 0]);
});
