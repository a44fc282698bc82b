/*
 * Holds the default answers to the requests that a page makes in tests. `fake-api.ts` finds an
 * answer by its path, such as "game.launch", and looks here only if the test gave none for it. The
 * answers keep no state: what a page saves, creates or deletes doesn't show in later answers. A
 * test that needs such a change to last must replace the answers that read it.
 */
import type { API } from '../../../bridge/api.ts';
import type { Handlers } from '../../../bridge/members.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import type { AppSettings } from '../../../bridge/records/settings.ts';
import {
  DAY_MS,
  sampleAccount,
  sampleAppearance,
  sampleInstance,
  sampleLibrary,
  sampleProject,
  sampleProjectVersion,
  sampleSettings,
  sampleUpdaterStatus,
} from './sample-records.ts';

/** An answer for every member: the type check names those that are missing. */
type EveryAnswer<Group = typeof API> = Required<Handlers<Group>> & {
  /**
   * Keeps only the nested groups, since a name that maps to `never` is dropped. The members
   * themselves come from `Required<Handlers<Group>>`. A group with nothing to answer, such as
   * `net`, still needs its empty object.
   */
  [
    Name in keyof Group as Group[Name] extends { readonly kind: string } ? never : Name
  ]: EveryAnswer<Group[Name]>;
};

/**
 * Gives undefined, whereas `nothing` gives null. The lookup in `fake-api.ts` tests the function
 * and not its result, so undefined, null and false all count as answers.
 */
const done = () => {};
/**
 * Without `as const`, `success` would widen to boolean and no longer fit a result type that is
 * told apart by the literal true.
 */
const success = () => ({ success: true as const });
const nothing = () => null;
const no = () => false;

/**
 * Wraps data as a successful service result. Failures, such as those of `skin.presets`, carry
 * another code and no `data`.
 */
const ok = <Data>(data: Data): ServiceResult<Data> => ({ code: 'SUCCESS', data });

/**
 * Made once and shared, so that the list, the single instances and the storage summary agree.
 * Answers reach the page as encoded text, so a page can't change these records.
 */
const library = sampleLibrary();
/**
 * An id outside the library gets a made-up record, so a test can update or duplicate an instance
 * that it invented. `instances.get` doesn't use this and answers null for such an id.
 */
const byId = (id: string): InstanceRecord =>
  library.find((instance) => instance.id === id) ?? sampleInstance({ id });

/**
 * The first friend is the one that `presence` reports as online, so the order matters.
 */
const friends = {
  friends: [
    { profileId: 'f'.repeat(32), name: 'Kasia_builds' },
    { profileId: 'e'.repeat(32), name: 'Tomek' },
  ],
  incomingRequests: [],
  outgoingRequests: [],
};
const friendsAttributes = { friends: 'ENABLED', acceptInvites: 'ENABLED' } as const;
/**
 * The only hit is also the total, so there is no further page to load.
 */
const search = () => ({ hits: [sampleProject()], offset: 0, limit: 20, totalHits: 1 });
/**
 * Shared by `get` and `refresh`, so that a refresh changes nothing.
 */
const manifest = { schemaVersion: 1, content: [] };
/**
 * Reports every item as done: three items give `ok: 3`. The items must be the second argument,
 * which is why `copyToInstance`, where they come third, has its own answer.
 */
const bulkDone = (_: unknown, items: unknown[]) => ({ ok: items.length, failed: [] });
/**
 * The object is made outside the typed table, so `state` needs `as const` to stay the literal
 * "idle".
 */
const idle = { state: 'idle' as const, lines: [] };
/**
 * The request itself succeeds and its result reports the failure. To test a failed request
 * instead, an answer has to throw.
 */
const installFailed = () => ({ success: false as const, error: 'Nothing can be installed here' });

/** The stand-in back end's answers until a test replaces them. The player has a few instances. */
export const sampleAnswers: EveryAnswer = {
  windowControls: { minimize: done, maximize: done, close: done, openConsole: done },
  app: {
    getVersion: () => '4.0.0',
    // `ProgramInfo` starts with all three features off, so they turn on in a page once it has
    // loaded this.
    getFeatures: () => ({ analytics: true, discord: true, servers: true }),
    getGpuStatus: () => ({ softwareRendering: false }),
    // `ProgramInfo.systemName` joins the name and version to "Debian 13".
    getOsInfo: () => ({
      osName: 'Debian',
      osVersion: '13',
      os: 'linux',
      arch: 'x64',
      mojangPlatform: 'linux',
    }),
    // The automatic amount is a quarter of the total and lies above the minimum.
    getMemoryInfo: () => ({ totalMB: 16_384, autoMB: 4096, minMB: 1024 }),
    // A bare code. `isOfflineFailure` looks for "offline:" with the colon, so it doesn't match
    // this one.
    shareLauncherLog: () => ({ success: false, error: 'offline' }),
    restart: done,
  },
  net: {},
  system: { openExternal: done },
  analytics: { track: done },
  theme: { setSource: done },
  security: {
    scanSystemThreats: () => ({ threats: [] }),
    runManualScan: () => ({ threats: [], removed: [], incomplete: false }),
    // Agrees with `repairHosts` below, which refuses for the same reason.
    scanHosts: () => ({ supported: false, path: '', entries: [] }),
    repairHosts: () => ({ ok: false, reason: 'unsupported' }),
    threatAcknowledge: done,
    threatQuit: done,
  },
  updater: {
    getInitialStateSync: () => sampleUpdaterStatus(),
    getState: () => sampleUpdaterStatus(),
    reportScreen: done,
    checkNow: () => sampleUpdaterStatus(),
    downloadAndInstall: done,
    installAndRestart: no,
    cancelAutoRestart: () => sampleUpdaterStatus(),
    clearCacheAndRetry: () => sampleUpdaterStatus(),
    retryInstall: () => sampleUpdaterStatus(),
    // Confirms the requested channel once. The next `getState` gives the sample status again.
    setChannel: (channel) => sampleUpdaterStatus({ channel }),
    openManualDownload: done,
    moveToApplications: no,
  },
  settings: {
    getAll: () => sampleSettings(),
    // The type parameter ties the type of the answer to the key. Because `set` stores nothing,
    // this gives the sample value even after a change.
    get: <K extends keyof AppSettings>(key: K) => Promise.resolve(sampleSettings()[key]),
    set: done,
    getAutoLaunch: no,
  },
  notifications: { show: done, isSupported: () => true },
  auth: {
    initialize: () => ({ accounts: [sampleAccount()], activeAccount: sampleAccount() }),
    loginMicrosoft: () => ({ ok: true, account: sampleAccount() }),
    cancelMicrosoftLogin: done,
    // The name serves as the id too, so two logins with the same name give the same id.
    // `getAccounts` still lists only the sample account afterwards.
    loginOffline: (username) => sampleAccount({ id: username, type: 'offline', username }),
    logout: done,
    // Accepts any id, also one that `getAccounts` doesn't list.
    switchAccount: (id) => sampleAccount({ id }),
    getAccounts: () => [sampleAccount()],
    getActiveAccount: () => sampleAccount(),
    refreshToken: (id) => sampleAccount({ id }),
    isTokenExpired: no,
  },
  skin: {
    get: nothing,
    forceRefresh: nothing,
    getCape: nothing,
    refreshActive: nothing,
    getProfile: () => ok(sampleAppearance()),
    upload: () => ok(sampleAppearance()),
    reset: () => ok(sampleAppearance()),
    fetchTexture: nothing,
    equipCape: () => ok(sampleAppearance()),
    unequipCape: () => ok(sampleAppearance()),
    apply: () => ok(sampleAppearance()),
    currentTextureId: nothing,
    presets: {
      list: () => [],
      // Creating and updating fail, while removing and reordering succeed. A test that saves a
      // preset must answer these itself.
      create: () => ({ code: 'LIMIT_REACHED' }),
      update: () => ({ code: 'NOT_FOUND' }),
      remove: () => ({ ok: true }),
      reorder: () => ({ ok: true }),
      getTexture: nothing,
    },
  },
  friends: {
    list: () => ok(friends),
    cached: () => friends,
    mutate: () => ok(friends),
    // Only the first friend has an entry; the second is a friend without a known presence.
    presence: () =>
      ok({ presence: [{ profileId: friends.friends[0]!.profileId, status: 'ONLINE' as const }] }),
    blocklist: () => ok([]),
    setPanelOpen: done,
    getAttributes: () => ok(friendsAttributes),
    // The changes come last and win, and attributes that aren't named keep their value. The shared
    // constant stays as it is.
    setAttributes: (changes) => ok({ ...friendsAttributes, ...changes }),
  },
  versions: {
    // Both ids under `latest` also occur in the list, so looking them up there succeeds. Keep the
    // two in step.
    getVanilla: () => ({
      latest: { release: '1.21.4', snapshot: '25w07a' },
      versions: [
        sampleVersion('25w07a', 'snapshot'),
        sampleVersion('1.21.4', 'release'),
        sampleVersion('1.20.1', 'release'),
      ],
    }),
    getModded: () => ({ supportedVersions: [], versions: [] }),
    getLocal: () => [],
    clearCache: done,
  },
  java: {
    isInstalled: no,
    isAvailable: () => true,
    // One of the three available components, so that a page has both installed and missing ones to
    // show. It is also the one that `getRecommendedJavaComponent` names.
    getInstalled: () => ['java-runtime-delta'],
    getAvailable: () => ['java-runtime-delta', 'java-runtime-gamma', 'jre-legacy'],
    getAllComponents: () => ['java-runtime-delta', 'java-runtime-gamma', 'jre-legacy'],
    getExecutablePath: nothing,
    getInfo: nothing,
    getInstalledVersion: nothing,
    getProvider: nothing,
    getDiskUsage: () => 312_000_000,
    getSourcePreferences: () => ({}),
    setSourcePreference: done,
    install: success,
    delete: success,
    verify: () => ({ valid: true, missing: [], mismatched: [], extra: [] }),
  },
  downloads: {},
  instances: {
    initialize: () => library,
    list: () => library,
    get: (id) => library.find((instance) => instance.id === id) ?? null,
    // The id is the name in lower case, as in `allocateId`: "My World" becomes "my world", with
    // its space. Nothing checks whether the id is taken.
    create: ({ name, icon }) => ({
      success: true,
      instance: sampleInstance({ id: name.toLowerCase(), name, icon }),
    }),
    // The copy's id and name come after the spread, or the original's would win. "meadow" becomes
    // "meadow-copy".
    duplicate: (id, { name }) => ({ ...byId(id), id: `${id}-copy`, name }),
    exportTarnpackPreview: (id) => ({
      exportable: true,
      defaultName: byId(id).name,
      candidates: [],
    }),
    exportTarnpack: () => ({ success: false, error: 'canceled', skipped: [] }),
    allocateId: (name) => name.toLowerCase(),
    delete: success,
    purge: success,
    // An `id` in the patch would win over the one in the request.
    update: (id, patch) => ({ ...byId(id), ...patch }),
    changeVersion: (id) => ({ success: true, instance: byId(id) }),
    getVersion: nothing,
    resolveVersion: nothing,
    // The same version as the latest release in `getVanilla`.
    getDefaultVersionId: () => '1.21.4',
    openDirectory: success,
    listMods: () => [],
    getKeybinds: () => ({
      supported: false,
      categories: [],
      bindings: [],
      foreign: [],
      keys: [],
      labels: {},
    }),
    saveKeybinds: success,
    listFiles: () => [],
    resolvePath: (id, path) => `${byId(id).directory}/${path}`,
    revealFile: success,
    deleteFile: success,
    renameFile: success,
    // Counts every source as imported, without a look at its path or type.
    importFiles: (_id, _path, sources) => ({ imported: sources.length, errors: [] }),
    folderForZip: () => 'resourcepacks',
    listScreenshots: () => [],
    copyScreenshot: success,
    saveScreenshotAs: success,
    toggleMod: () => true,
    deleteMod: () => true,
    createShortcut: () => ({ success: false, error: 'unsupported-platform' }),
    fetchIconBytes: nothing,
    launcherImport: {
      getDefaultPath: nothing,
      list: () => ({ items: [] }),
      detectTarnwick3: () => ({ found: false, dir: null }),
      analyzeShared: () => ({ perItemBytes: {}, categories: [], freeBytes: 0, canMove: false }),
      run: () => [],
    },
  },
  playtime: {
    // Gives 14 days, oldest first: index 0 is 13 days ago and index 13 is today. The days are cut
    // from an ISO time and so are days in UTC. The remainders run 0, 2, 4, 1, 3 and repeat, which
    // gives 0, 3800, 7600, 1900 and 5700 seconds; today has 1900. The days move with the clock, so
    // a test shouldn't expect fixed dates.
    getSummary: () => ({
      daily: Array.from({ length: 14 }, (_, index) => ({
        day: new Date(Date.now() - (13 - index) * DAY_MS).toISOString().slice(0, 10),
        seconds: ((index * 37) % 5) * 1900,
      })),
      chartDays: 7,
      sessionCount: 9,
      longestSessionSeconds: 9200,
    }),
  },
  jumplist: { setRecents: done },
  servers: {
    fetch: () => ({ servers: [], total_players: 0, total_servers: 0, generated_at: '' }),
    fetchOne: () => ({ links: [] }),
    trackIpCopy: done,
    // The message begins with its kind, so `requestFailureText` turns it into the advice to retry
    // when online.
    installModpack: () => ({ instanceId: null, reason: 'fetch-failed', message: 'offline: none' }),
  },
  news: { fetch: () => ({ entries: [] }) },
  remoteConfig: { fetch: () => ({}) },
  game: {
    launch: success,
    launchQuickplay: success,
    stop: done,
    stopAll: done,
    // This, `getRunning`, `getSession` and `isRunning` describe the same idle game. A test of a
    // running one should replace all those that its page reads.
    getState: () => 'idle',
    getRunning: () => [],
    takeUnseenCrashes: () => [],
    takeFailedStarts: () => [],
    takeRemovedMods: () => [],
    getLog: () => [],
    getSession: () => idle,
    isRunning: no,
    isInstalled: () => ({ installed: true }),
    install: success,
    repair: success,
    getDefaultJvmArgs: () => ({ success: true, args: ['-XX:+UseG1GC'], source: 'fallback' }),
    getRecommendedJavaComponent: () => 'java-runtime-delta',
    openCrashReport: success,
    shareCrashReport: () => ({ success: false, error: 'offline' }),
    shareLog: () => ({ success: false, error: 'offline' }),
    applyCrashFix: () => ({ ok: true, changed: true }),
  },
  dialog: { openFile: nothing, openDirectory: nothing },
  dataDir: {
    // Both paths are equal, so the data folder counts as not moved.
    get: () => ({
      current: '/home/alex/.local/share/tarnwick',
      default: '/home/alex/.local/share/tarnwick',
    }),
    isLibrary: () => false,
    change: success,
    recover: done,
  },
  migration: { getInitialStateSync: () => ({ phase: 'idle', percent: 0 }) },
  utils: {},
  storage: {
    // Lists the same instances as `instances.list`, so sizes can be matched to them by id.
    getSummary: () => ({
      basePath: '/home/alex/.local/share/tarnwick',
      totalBytes: 512_000_000_000,
      freeBytes: 143_000_000_000,
      instances: library,
      sharedFolders: [],
    }),
    computeSizes: done,
    clearShared: success,
    clearCache: () => ({ success: true, freedBytes: 84_000_000 }),
  },
  quickplay: {
    getInstances: () => [],
    removeInstance: done,
    setPinned: done,
    updateInstance: done,
    getWorldIcon: nothing,
    checkWorlds: done,
    clearAllData: success,
  },
  content: {
    modrinth: {
      search,
      getProject: () => sampleProject(),
      // The list holds the same sample version that `getVersion` gives for any id.
      getVersions: () => [sampleProjectVersion()],
      getVersion: () => sampleProjectVersion(),
      getChangelog: () => 'Lanterns no longer go out in the rain.',
      getVersionFromHash: nothing,
      batchCheckUpdates: () => ({}),
      getCategories: () => [{ slug: 'decoration', name: 'Decoration' }],
    },
    curseforge: {
      search,
      // Only the source differs from the Modrinth project.
      getProject: () => sampleProject({ source: 'curseforge' }),
      getVersions: () => [sampleProjectVersion()],
      getDownloadUrl: nothing,
      // HTML, as CurseForge sends it, while the Modrinth answer is plain text. A page has to cope
      // with both.
      getChangelog: () => '<p>Lanterns no longer go out in the rain.</p>',
      matchFingerprints: () => ({}),
      setApiKey: done,
      getApiKey: () => '',
      getCategories: () => [],
    },
    mods: {
      install: installFailed,
      // Nothing is missing or in conflict, so a page can go straight on to `install`, which then
      // fails.
      resolveDependencies: () => ({
        missingRequired: [],
        alreadyInstalledRequired: [],
        incompatibleInstalled: [],
        unresolvable: [],
      }),
      findDuplicates: () => [],
      remove: success,
      // An object with `success`, whereas `instances.toggleMod` answers with a bare boolean.
      toggle: () => ({ success: true }),
    },
    bulk: {
      setEnabled: bulkDone,
      remove: bulkDone,
      copyToInstance: (_source, _target, items) => ({ ok: items.length, failed: [] }),
    },
    manifest: {
      get: () => manifest,
      getModpackLink: nothing,
      unlinkModpack: no,
      setModpackLocked: no,
      installContent: installFailed,
      removeContent: success,
      toggleContent: () => ({ success: true }),
      // All counts are zero, in keeping with the manifest, which has no content to verify.
      verifyAndRepair: () => ({
        success: true,
        verified: 0,
        healthy: 0,
        repaired: 0,
        removed: 0,
        failed: 0,
        details: [],
      }),
      syncWithDisk: () => ({ missingContent: [], unmanagedContent: [] }),
      refresh: () => ({
        added: 0,
        addedLocal: 0,
        upgraded: 0,
        backfilled: 0,
        removed: 0,
        manifest,
      }),
      reinstallMissing: installFailed,
      importUnmanaged: () => true,
      removeFromManifest: success,
      checkModpackUpdate: nothing,
    },
    updates: {
      scanAndIdentify: () => ({ identified: [], unidentified: [] }),
      // The id is passed back, so answers for several instances can be told apart.
      check: (instanceId) => ({ instanceId, updates: [], checked: 0, errors: 0 }),
      getCached: () => ({ mods: null, modpack: null }),
      checkModpack: nothing,
      applyModpack: success,
      previewModpack: nothing,
      // Every update counts as applied: two updates give `applied: 2`.
      apply: (_id, updates) => ({ applied: updates.length, failed: 0 }),
    },
    worlds: { listForInstance: () => [], delete: success, copy: success, move: success },
    servers: {
      listForInstance: () => [],
      // Has the kind "offline:" in front, which `isOfflineFailure` recognizes.
      status: () => ({ success: false, error: 'offline: no server here' }),
    },
  },
  installation: {
    // Fails like `installFailed`, but its result must also name the instance.
    start: ({ instanceId }) => ({
      success: false,
      instanceId,
      error: 'Nothing can be installed here',
    }),
    previewModpackFile: nothing,
    // The imports succeed, but the library doesn't gain this id. `instances.update` still works
    // with it, through `byId`.
    importFromFile: () => ({ instanceId: 'imported' }),
    importMmcPack: () => ({ instanceId: 'imported' }),
    // The file name is the path as it was given, with its folders.
    previewOptifineFile: (filePath) => ({ recognized: false, filename: filePath }),
    importOptifine: () => ({ instanceId: 'imported' }),
    cancel: no,
    getStatus: nothing,
    getAll: () => [],
    takeUnseenFailures: () => [],
  },
};

/**
 * A function declaration is hoisted, so the table above can use it. The literal types of `type`
 * keep the entries assignable to the version list.
 */
function sampleVersion(id: string, type: 'release' | 'snapshot') {
  // Fixed, unlike the playtime days, and the same for each version, so sorting by time can't tell
  // them apart.
  const time = '2026-02-03T12:00:00.000Z';
  return { id, type, url: `https://meta.example/${id}.json`, time, releaseTime: time };
}
