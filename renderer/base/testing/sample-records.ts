/*
 * Builds complete records from fixed sample values, so a caller names only the fields its case
 * depends on. Passed fields are spread last, which makes them win, but the merge is shallow: a
 * nested object or array replaces the sample one whole. Some builders rest on others, as the
 * library does on single instances and the appearance on the account, while settings and updater
 * status start from the bridge defaults. Sample ids tie records together: progress points at the
 * sample instance, and the project version and content item at the sample project.
 */
import type { PlatformItem } from '../../../bridge/content-platforms.ts';
import { defaultSettings } from '../../../bridge/default-settings.ts';
import type { AccountSummary } from '../../../bridge/records/accounts.ts';
import type { ContentItem, Project, ProjectVersion } from '../../../bridge/records/content.ts';
import type { InstallationProgress } from '../../../bridge/records/installation.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ServerEntry } from '../../../bridge/records/servers.ts';
import type { AppSettings } from '../../../bridge/records/settings.ts';
import type { Appearance } from '../../../bridge/records/skins.ts';
import type { UpdaterStatus } from '../../../bridge/records/updater.ts';
import { defaultUpdaterStatus } from '../../../bridge/updater-status.ts';

/** Records for tests and for `renderer/gallery`. Fields that aren't passed get sample values. */

export const DAY_MS = 86_400_000;

/**
 * A fixed moment keeps records equal between runs. Only the `lastPlayed` times of the sample
 * library follow the clock.
 */
const START = '2026-03-01T12:00:00.000Z';

/**
 * `sampleAppearance` takes its uuid and username from here, so changing those two changes both
 * records.
 */
export function sampleAccount(fields: Partial<AccountSummary> = {}): AccountSummary {
  return {
    id: 'account-alex',
    type: 'microsoft',
    username: 'AlexOfTheHills',
    uuid: '0a1b2c3d4e5f40718293a4b5c6d7e8f9',
    ...fields,
  };
}

/**
 * Leaves `lastPlayed` out and `playTime` at 0, which together stand for an instance that was never
 * played.
 */
export function sampleInstance(fields: Partial<InstanceRecord> = {}): InstanceRecord {
  // Read before the record is built because the directory contains it: the id "redstone" gives a
  // directory that ends in "instances/redstone". The name doesn't follow the id.
  const id = fields.id ?? 'meadow';
  return {
    id,
    name: 'Meadow',
    type: 'custom',
    versionId: '1.21.4',
    gameType: 'vanilla',
    minecraftVersion: '1.21.4',
    directory: `/home/alex/.local/share/tarnwick/instances/${id}`,
    createdAt: START,
    playTime: 0,
    icon: 'Grass',
    installComplete: true,
    ...fields,
  };
}

/**
 * A download that is under way, for the default `sampleInstance`. The figures are independent
 * constants, so a test that changes `filesCompleted` must also pass the percentages if they should
 * agree.
 */
export function sampleProgress(fields: Partial<InstallationProgress> = {}): InstallationProgress {
  return {
    instanceId: 'meadow',
    instanceName: 'Meadow',
    kind: 'install',
    phase: 'downloading_client',
    overallPercentage: 40,
    phasePercentage: 0,
    currentFile: 'client.jar',
    filesCompleted: 1,
    filesTotal: 2,
    bytesDownloaded: 0,
    bytesTotal: 0,
    speed: 1000,
    ...fields,
  };
}

/** A library as players have it: built-in, modded, pinned, long names, never played. */
export function sampleLibrary(now = Date.now()): InstanceRecord[] {
  // Takes fractions of a day: `ago(0.1)` is 8,640,000 ms, or 2 hours 24 minutes, before `now`.
  // Pass a fixed `now` for times that don't change between runs.
  const ago = (days: number) => new Date(now - days * DAY_MS).toISOString();
  // The entries aren't sorted by last play: the snapshot, which has no `lastPlayed`, stands
  // between one played 0.1 days ago and one played 1.2 days ago. `createdAt` stays fixed, so an
  // early `now` can put `lastPlayed` before it.
  return [
    sampleInstance({
      id: 'latest-release',
      type: 'latest-release',
      versionId: 'latest-release',
      minecraftVersion: 'latest-release',
      name: 'Latest release',
      lastPlayed: ago(0.1),
      playTime: 48_200,
    }),
    sampleInstance({
      id: 'latest-snapshot',
      type: 'latest-snapshot',
      versionId: 'latest-snapshot',
      minecraftVersion: 'latest-snapshot',
      name: 'Latest snapshot',
      icon: 'Dirt_Snow',
    }),
    sampleInstance({
      id: 'skyforge',
      name: 'Skyforge Reborn',
      type: 'modpack',
      gameType: 'fabric',
      minecraftVersion: '1.20.1',
      icon: 'Enchanting_Table',
      pinned: true,
      lastPlayed: ago(1.2),
      playTime: 412_000,
      modpackInfo: { projectId: 'skyforge', versionId: '3.2.0', source: 'modrinth' },
    }),
    sampleInstance({
      id: 'with-friends',
      name: 'The very long evening world with Kasia, Tomek and everybody from the old server',
      gameType: 'neoforge',
      minecraftVersion: '1.21.1',
      icon: 'Furnace_On',
      lastPlayed: ago(9),
      playTime: 93_600,
    }),
    sampleInstance({ id: 'redstone', name: 'Redstone lab', icon: 'Redstone_Block' }),
  ];
}

/** The settings of a player who has answered the questions of the first start. */
export function sampleSettings(fields: Partial<AppSettings> = {}): AppSettings {
  // The order of the spreads matters: the flags override the defaults, and the caller's fields
  // override both. The platform is named outright, so the result doesn't follow the machine that
  // runs the tests.
  return {
    ...defaultSettings('linux'),
    disableAnalytics: true,
    analyticsConsentChosen: true,
    lowEndDefaultsApplied: true,
    dedicatedGpuLinuxDefaultApplied: true,
    welcomeCompleted: true,
    ...fields,
  };
}

export function sampleUpdaterStatus(fields: Partial<UpdaterStatus> = {}): UpdaterStatus {
  // The fields are merged before the call, so `defaultUpdaterStatus` receives them too. Equal
  // versions go with the phase "up-to-date"; for another phase, pass a fitting `latestVersion`
  // along with it.
  return defaultUpdaterStatus({
    currentVersion: '4.0.0',
    latestVersion: '4.0.0',
    phase: 'up-to-date',
    initialCheckCompleted: true,
    ...fields,
  });
}

/**
 * To change the number of players online, pass `players` with both `online` and `max`, as the
 * object is replaced whole.
 */
export function sampleServer(fields: Partial<ServerEntry> = {}): ServerEntry {
  return {
    id: 7,
    name: 'Hollow Pines',
    address: 'play.hollow-pines.example',
    port: 25570,
    tags: ['survival'],
    version: { min: '1.8', max: '1.21.4' },
    players: { online: 12_408, max: 20_000 },
    featured: false,
    ranking: 3,
    position: 3,
    pro: false,
    premium: true,
    region: 'north_america',
    ...fields,
  };
}

/**
 * Lists two game versions, while `sampleProjectVersion` supports only 1.21.4.
 */
export function sampleProject(fields: Partial<Project> = {}): Project {
  return {
    id: 'lanterns',
    slug: 'lanterns',
    source: 'modrinth',
    type: 'mod',
    name: 'Lanterns Everywhere',
    summary: 'Hang lanterns from chains, walls and trees, and light them all with one lever.',
    author: 'Marlowe',
    authors: [{ id: 'marlowe', name: 'Marlowe' }],
    downloadCount: 1_532_000,
    followerCount: 8_420,
    categories: ['decoration'],
    gameVersions: ['1.20.1', '1.21.4'],
    loaders: ['fabric'],
    dateCreated: START,
    dateModified: START,
    allowDistribution: true,
    ...fields,
  };
}

/**
 * Belongs to the same project as `sampleContentItem` but is 2.1.0 against its 2.0.0, so the two
 * can serve as an installed file and its update. Their SHA-1 values differ as well.
 */
export function sampleProjectVersion(fields: Partial<ProjectVersion> = {}): ProjectVersion {
  return {
    id: 'lanterns-2.1',
    projectId: 'lanterns',
    name: 'Lanterns Everywhere 2.1.0',
    versionNumber: '2.1.0',
    releaseType: 'release',
    gameVersions: ['1.21.4'],
    loaders: ['fabric'],
    files: [
      {
        id: 'lanterns-2.1-jar',
        url: 'https://cdn.example/lanterns-2.1.0.jar',
        filename: 'lanterns-2.1.0.jar',
        size: 482_133,
        hashes: { sha1: 'a'.repeat(40) },
        primary: true,
      },
    ],
    dependencies: [],
    downloadCount: 120_400,
    datePublished: START,
    ...fields,
  };
}

/**
 * TypeScript tries overloads in order, so a call without fields, or with fields that fit a
 * platform item, gets the narrower type.
 */
export function sampleContentItem(fields?: Partial<PlatformItem>): PlatformItem;
/**
 * Reached when the fields don't fit the overload above. They are required here, as that one
 * already covers the empty call.
 */
export function sampleContentItem(fields: Partial<ContentItem>): ContentItem;
export function sampleContentItem(fields: Partial<ContentItem> = {}): ContentItem {
  // Needed early for the path: "torch.jar" gives "mods/torch.jar". The folder stays "mods"
  // whatever `contentType` is passed, so pass `filePath` for other kinds.
  const filename = fields.filename ?? 'lanterns-2.0.0.jar';
  return {
    filePath: `mods/${filename}`,
    filename,
    contentType: 'mod',
    name: 'Lanterns Everywhere',
    projectId: 'lanterns',
    versionId: 'lanterns-2.0',
    versionNumber: '2.0.0',
    source: 'modrinth',
    fileHash: { sha1: 'b'.repeat(40) },
    size: 480_200,
    enabled: true,
    origin: 'user',
    installedAt: START,
    updatedAt: START,
    gameVersions: ['1.21.4'],
    loaders: ['fabric'],
    releaseType: 'release',
    dependencies: [],
    ...fields,
  };
}

export function sampleAppearance(fields: Partial<Appearance> = {}): Appearance {
  // Called without fields, so the appearance matches the default account. A test with another
  // account must pass its uuid and username here too.
  const { uuid, username } = sampleAccount();
  return { uuid, username, capes: [], activeCapeId: null, ...fields };
}
