import {
  CONTENT_API,
  INSTALL_SERVER_MODPACK,
  INSTALLATION_API,
  LAUNCHER_IMPORT_API,
} from './content-api.ts';
import type { GameType } from './game-types.ts';
import { event, local, message, request, syncRequest, type PageSide } from './members.ts';
import type {
  AccountSummary,
  AccountType,
  InitialAuthState,
  LoginResult,
  SkinVariant,
} from './records/accounts.ts';
import type { CrashFixId, CrashFixResult, ShareLogResult } from './records/crash.ts';
import type {
  FriendMutation,
  FriendsAttributes,
  FriendsList,
  PresenceList,
} from './records/friends.ts';
import type {
  DefaultJvmArgs,
  FailedStart,
  GameInstallResult,
  GameSession,
  GameSessionState,
  InstalledAnswer,
  LaunchAfterInstall,
  LaunchResult,
} from './records/game.ts';
import type {
  FileEntry,
  IconBytes,
  ImportFilesResult,
  ImportFolder,
  ModFileEntry,
  SaveScreenshotResult,
  ScreenshotEntry,
} from './records/instance-files.ts';
import type {
  ChangeVersionRequest,
  CreateInstanceRequest,
  CreateShortcutResult,
  DuplicateOptions,
  InstancePatch,
  InstanceRecord,
  InstanceResult,
} from './records/instances.ts';
import type {
  JavaDeleteResult,
  JavaInstallResult,
  JavaProvider,
  JavaRuntimeInfo,
  JavaSource,
  JavaVerifyResult,
} from './records/java.ts';
import type { KeybindView, SaveKeybindsResult } from './records/keybinds.ts';
import type { NewsFeed, RemoteConfig } from './records/news.ts';
import type { ExportPreview, ExportResult, TarnpackExportOptions } from './records/pack-export.ts';
import type { PlaytimeSummary } from './records/playtime.ts';
import type {
  QuickplayChanges,
  QuickplayEntry,
  QuickplayTarget,
  QuickplayType,
} from './records/quickplay.ts';
import type {
  HostsRepairResult,
  HostsScanResult,
  ManualScanResult,
  RemovedMod,
  ThreatReport,
} from './records/security.ts';
import type { ServerDetail, ServerList } from './records/servers.ts';
import type { ServiceResult } from './records/service-result.ts';
import type { AppSettings, SettingsChange } from './records/settings.ts';
import type { Appearance, AppearanceRequest, NewSkinPreset, SkinPreset } from './records/skins.ts';
import type {
  ClearCacheResult,
  DataDirChangeResult,
  DataDirInfo,
  DataDirMigrationStatus,
  StorageSummary,
} from './records/storage.ts';
import type { SuccessResult } from './records/success-result.ts';
import type {
  BuildFeatures,
  GpuStatus,
  MemoryInfo,
  OsInfo,
  PlatformName,
} from './records/system.ts';
import type { UpdateChannel, UpdaterStatus } from './records/updater.ts';
import type { ResolvedVersion, VersionJson } from './records/version-json.ts';
import type { ModdedVersionList, VersionEntry, VersionManifest } from './records/versions.ts';
import type {
  JumpListItem,
  NotificationRequest,
  OpenDirectoryOptions,
  OpenFileOptions,
  PickedFile,
  ThemeSource,
} from './records/window.ts';

/** `force` asks the service even when a cached answer would do. */
type Refresh = { force?: boolean };

type Png = Uint8Array | null;

/**
 * All that passes between the windows and the back end. A request or an event that isn't here
 * doesn't exist. Each group covers its subject completely, so some requests have no caller yet.
 */
export const API = {
  /** These act on the window that asks. */
  windowControls: {
    minimize: request<() => void>('window:minimize'),
    /** Maximises the window, or restores it if it is maximised. */
    maximize: request<() => void>('window:maximize'),
    close: request<() => void>('window:close'),
    /** Opens or brings forward the console window of an instance. */
    openConsole: request<(instanceId: string) => void>('console:open'),
  },

  app: {
    platform: local<PlatformName>(),
    getVersion: request<() => string>('app:get-version'),
    getFeatures: request<() => BuildFeatures>('app:get-features'),
    getGpuStatus: request<() => GpuStatus>('app:get-gpu-status'),
    getOsInfo: request<() => OsInfo>('app:get-os-info'),
    getMemoryInfo: request<() => MemoryInfo>('app:get-memory-info'),
    shareLauncherLog: request<() => ShareLogResult>('app:share-launcher-log'),
    /** Ends the program in the usual way and starts it again. */
    restart: message<() => void>('app:restart'),
  },

  net: {
    isOnline: local<() => boolean>(),
    onStatusChange: local<(listener: (online: boolean) => void) => () => void>(),
  },

  system: {
    /** Only for http and https addresses. */
    openExternal: request<(url: string) => void>('system:open-external'),
  },

  analytics: {
    track:
      request<(name: string, params?: Record<string, string | number | boolean>) => void>(
        'analytics:track',
      ),
  },

  theme: {
    setSource: request<(source: ThemeSource) => void>('theme:set-source'),
  },

  security: {
    scanSystemThreats: request<() => { threats: ThreatReport[] }>('security:scan-system-threats'),
    /** Looks into the mods of all instances too, and deletes the malicious ones. */
    runManualScan: request<() => ManualScanResult>('security:run-manual-scan'),
    scanHosts: request<() => HostsScanResult>('security:scan-hosts'),
    repairHosts: request<() => HostsRepairResult>('security:repair-hosts'),
    /** The user goes on despite a threat. */
    threatAcknowledge: request<() => void>('security:threat-acknowledge'),
    threatQuit: request<() => void>('security:threat-quit'),
  },

  updater: {
    getInitialStateSync: syncRequest<() => UpdaterStatus>('updater:get-initial-state'),
    getState: request<() => UpdaterStatus>('updater:get-state'),
    /** Reports that the page got past the loading screen, a sign that this version works. */
    reportScreen: request<() => void>('updater:report-screen'),
    checkNow: request<() => UpdaterStatus>('updater:check-now'),
    downloadAndInstall: request<() => void>('updater:download-and-install'),
    /** True if the restart first waits for other work, such as the installation of a modpack. */
    installAndRestart: request<() => boolean>('updater:install-and-restart'),
    cancelAutoRestart: request<() => UpdaterStatus>('updater:cancel-auto-restart'),
    clearCacheAndRetry: request<() => UpdaterStatus>('updater:clear-cache-and-retry'),
    retryInstall: request<() => UpdaterStatus>('updater:retry-install'),
    setChannel: request<(channel: UpdateChannel) => UpdaterStatus>('updater:set-channel'),
    openManualDownload: request<() => void>('updater:open-manual-download'),
    /** Always answers false: the program works in any folder, so it is never moved. */
    moveToApplications: request<() => boolean>('updater:move-to-applications'),
    onStatusChange: event('updater:status-changed'),
    onLockStateChange: event('updater:lock-state-changed'),
    onProgress: event('updater:download-progress'),
    onDownloaded: event('updater:downloaded'),
    onAutoDownloadStarted: event('updater:auto-download-started'),
    onError: event('updater:error'),
  },

  /** No event tells of a change: pages read the settings when they need them. */
  settings: {
    getAll: request<() => AppSettings>('settings:get-all'),
    get: request<<K extends keyof AppSettings>(key: K) => Promise<AppSettings[K]>>('settings:get'),
    set: request<(change: SettingsChange) => void>('settings:set'),
    /** Whether the system starts the launcher at login. The setting may say something else. */
    getAutoLaunch: request<() => boolean>('settings:get-auto-launch'),
    onUnsaved: event('settings:unsaved'),
  },

  notifications: {
    show: message<(notice: NotificationRequest) => void>('notifications:show'),
    isSupported: request<() => boolean>('notifications:is-supported'),
  },

  auth: {
    initialize: request<() => InitialAuthState>('auth:initialize'),
    /** Answers when the sign-in in the user's browser has ended. */
    loginMicrosoft: request<() => LoginResult>('auth:login-microsoft'),
    cancelMicrosoftLogin: request<() => void>('auth:cancel-microsoft-login'),
    loginOffline: request<(name: string) => AccountSummary>('auth:login-offline'),
    /** Without an id, this means the active account. */
    logout: request<(accountId?: string) => void>('auth:logout'),
    /** Null for an unknown account. */
    switchAccount: request<(accountId: string) => AccountSummary | null>('auth:switch-account'),
    getAccounts: request<() => AccountSummary[]>('auth:get-accounts'),
    getActiveAccount: request<() => AccountSummary | null>('auth:get-active-account'),
    refreshToken: request<(accountId: string) => AccountSummary>('auth:refresh-token'),
    /** Whether the active account's tokens have expired. True also if there are none. */
    isTokenExpired: request<() => boolean>('auth:is-token-expired'),
    onStateChange: event('auth:state-changed'),
    onBrowserMissing: event('auth:browser-missing'),
  },

  skin: {
    /** From the cache where possible. */
    get: request<(uuid: string, accountType: AccountType) => Png>('skin:get'),
    forceRefresh: request<(uuid: string, accountType: AccountType) => Png>('skin:force-refresh'),
    getCape: request<(uuid: string, accountType: AccountType) => Png>('skin:get-cape'),
    /** `url` is the address of the active account's skin; left out when the account has none. */
    refreshActive: request<(url?: string | null) => Png>('skin:refresh-active'),
    getProfile: request<() => ServiceResult<Appearance>>('skin:get-profile'),
    upload:
      request<(png: Uint8Array, variant: SkinVariant) => ServiceResult<Appearance>>('skin:upload'),
    reset: request<() => ServiceResult<Appearance>>('skin:reset'),
    fetchTexture: request<(url: string) => Png>('skin:fetch-texture'),
    equipCape: request<(capeId: string) => ServiceResult<Appearance>>('skin:equip-cape'),
    unequipCape: request<() => ServiceResult<Appearance>>('skin:unequip-cape'),
    apply: request<(look: AppearanceRequest) => ServiceResult<Appearance>>('skin:apply'),
    /** SHA-1 of the skin that the active account wears. */
    currentTextureId: request<() => string | null>('skin:current-texture-id'),

    /** Saved looks of the active Microsoft account. */
    presets: {
      list: request<() => SkinPreset[]>('skin-preset:list'),
      create: request<(preset: NewSkinPreset) => ServiceResult<SkinPreset>>('skin-preset:create'),
      update:
        request<(id: string, changes: Partial<NewSkinPreset>) => ServiceResult<SkinPreset>>(
          'skin-preset:update',
        ),
      remove: request<(id: string) => { ok: boolean }>('skin-preset:remove'),
      reorder: request<(ids: string[]) => { ok: boolean }>('skin-preset:reorder'),
      getTexture: request<(id: string) => Png>('skin-preset:get-texture'),
      onUpdated: event('skin-preset:updated'),
    },

    onUpdated: event('skin:updated'),
    onAppearanceUpdated: event('skin:appearance-updated'),
  },

  friends: {
    list: request<(options?: Refresh) => ServiceResult<FriendsList>>('friends:list'),
    /** The last known list, without a request to the service. */
    cached: request<() => FriendsList | null>('friends:cached'),
    mutate: request<(mutation: FriendMutation) => ServiceResult<FriendsList>>('friends:mutate'),
    /** Reports the player as online and answers with the friends' presence. */
    presence: request<() => ServiceResult<PresenceList>>('friends:presence:get'),
    /** The profile ids of blocked players. */
    blocklist: request<(options?: Refresh) => ServiceResult<string[]>>('friends:blocklist'),
    setPanelOpen: request<(open: boolean) => void>('friends:setPanelOpen'),
    getAttributes:
      request<(options?: Refresh) => ServiceResult<FriendsAttributes>>('friends:attributes:get'),
    setAttributes:
      request<(changes: Partial<FriendsAttributes>) => ServiceResult<FriendsAttributes>>(
        'friends:attributes:set',
      ),
    onUpdated: event('friends:updated'),
    onPresenceUpdated: event('friends:presence-updated'),
    onAttributesUpdated: event('friends:attributes-updated'),
  },

  versions: {
    getVanilla: request<() => VersionManifest>('versions:get-vanilla'),
    getModded: request<(gameType: GameType) => ModdedVersionList>('versions:get-modded'),
    /** Versions on this machine that the launcher didn't install. */
    getLocal: request<() => VersionEntry[]>('versions:get-local'),
    clearCache: request<() => void>('versions:clear-cache'),
  },

  /** Runtimes are named by their component, such as "java-runtime-gamma". */
  java: {
    isInstalled: request<(component: string) => boolean>('java:is-installed'),
    isAvailable: request<(component: string) => boolean>('java:is-available'),
    getInstalled: request<() => string[]>('java:get-installed'),
    getAvailable: request<() => string[]>('java:get-available'),
    /** Includes components that exist only for other systems. */
    getAllComponents: request<() => string[]>('java:get-all-components'),
    getExecutablePath: request<(component: string) => string | null>('java:get-executable-path'),
    getInfo: request<(component: string) => JavaRuntimeInfo | null>('java:get-info'),
    getInstalledVersion: request<(component: string) => string | null>(
      'java:get-installed-version',
    ),
    /** Null when it isn't installed. */
    getProvider: request<(component: string) => JavaProvider | null>('java:get-provider'),
    /** In bytes. */
    getDiskUsage: request<() => number>('java:get-disk-usage'),
    getSourcePreferences: request<() => AppSettings['javaSourceOverrides']>(
      'java:get-source-preferences',
    ),
    setSourcePreference: request<(majorVersion: number, source: JavaSource) => void>(
      'java:set-source-preference',
    ),
    install: request<(component: string) => JavaInstallResult>('java:install'),
    delete: request<(component: string) => JavaDeleteResult>('java:delete'),
    verify: request<(component: string) => JavaVerifyResult>('java:verify'),
    onInstallComplete: event('java:install-complete'),
  },

  /** Downloads of Java runtimes. */
  downloads: {
    onProgress: event('download:progress'),
    onComplete: event('download:complete'),
    onError: event('download:error'),
  },

  /** Paths are relative to the instance folder; an empty one is the folder itself. */
  instances: {
    /** Answers with all instances as soon as the data folder is ready. */
    initialize: request<() => InstanceRecord[]>('instances:initialize'),
    list: request<() => InstanceRecord[]>('instances:list'),
    get: request<(id: string) => InstanceRecord | null>('instances:get'),
    /** Answers before the installation has ended. */
    create:
      request<(wanted: CreateInstanceRequest) => InstanceResult<{ instance: InstanceRecord }>>(
        'instances:create',
      ),
    duplicate:
      request<(id: string, options: DuplicateOptions) => InstanceRecord>('instances:duplicate'),
    exportTarnpackPreview: request<(id: string) => ExportPreview>(
      'instances:export-tarnpack-preview',
    ),
    /** Asks the user where to save. */
    exportTarnpack: request<(id: string, options: TarnpackExportOptions) => ExportResult>(
      'instances:export-tarnpack',
    ),
    /** Reserves an id that is made from the name. The instance itself isn't created yet. */
    allocateId: request<(name: string) => string>('instances:allocate-id'),
    delete: request<(id: string, deleteData?: boolean) => InstanceResult>('instances:delete', [
      undefined,
      true,
    ]),
    /** Empties a built-in instance. */
    purge: request<(id: string) => InstanceResult>('instances:purge'),
    update: request<(id: string, patch: InstancePatch) => InstanceRecord>('instances:update'),
    changeVersion: request<
      (id: string, wanted: ChangeVersionRequest) => InstanceResult<{ instance: InstanceRecord }>
    >('instances:change-version'),
    getVersion: request<(id: string) => VersionJson | null>('instances:get-version'),
    resolveVersion: request<(id: string) => ResolvedVersion | null>('instances:resolve-version'),
    /** The version that a built-in instance plays now; null for other instances. */
    getDefaultVersionId: request<(id: string) => string | null>('instances:get-default-version-id'),
    openDirectory: request<(id: string, path?: string) => SuccessResult>(
      'instances:open-directory',
      [undefined, ''],
    ),
    listMods: request<(id: string) => ModFileEntry[]>('instances:list-mods'),
    getKeybinds: request<(id: string) => KeybindView>('instances:get-keybinds'),
    /** Key names by binding id. */
    saveKeybinds:
      request<(id: string, changes: Record<string, string>) => SaveKeybindsResult>(
        'instances:save-keybinds',
      ),
    listFiles: request<(id: string, path?: string) => FileEntry[]>('instances:list-files', [
      undefined,
      '',
    ]),
    /** Null for a path that leaves the instance folder. */
    resolvePath: request<(id: string, path: string) => string | null>('instances:resolve-path'),
    revealFile: request<(id: string, path: string) => SuccessResult>('instances:reveal-file'),
    deleteFile: request<(id: string, path: string) => SuccessResult>('instances:delete-file'),
    renameFile:
      request<(id: string, path: string, newName: string) => SuccessResult>(
        'instances:rename-file',
      ),
    importFiles:
      request<(id: string, targetPath: string, sources: string[]) => ImportFilesResult>(
        'instances:import-files',
      ),
    /** The folder for a ZIP archive; null if it is no mod, resource pack or shader pack. */
    folderForZip: request<(file: string) => ImportFolder | null>('instances:folder-for-zip'),
    listScreenshots: request<(id: string) => ScreenshotEntry[]>('instances:list-screenshots'),
    copyScreenshot: request<(id: string, filename: string) => SuccessResult>(
      'instances:copy-screenshot',
    ),
    /** Asks the user where to save. */
    saveScreenshotAs: request<(id: string, filename: string) => SaveScreenshotResult>(
      'instances:save-screenshot-as',
    ),
    /** This and `deleteMod` answer whether it worked. */
    toggleMod: request<(id: string, filename: string) => boolean>('instances:toggle-mod'),
    deleteMod: request<(id: string, filename: string) => boolean>('instances:delete-mod'),
    createShortcut: request<(id: string, iconPng?: Png) => CreateShortcutResult>(
      'instances:create-shortcut',
    ),
    fetchIconBytes: request<(icon: string) => IconBytes | null>('instances:fetch-icon-bytes'),
    launcherImport: LAUNCHER_IMPORT_API,
    onScreenshotAdded: event('instances:screenshot-added'),
    onStateChange: event('instances:state-changed'),
    onInstallationError: event('instance:installation-error'),
  },

  playtime: {
    getSummary: request<() => PlaytimeSummary>('playtime:get-summary'),
    onSummaryChanged: event('playtime:summary-changed'),
  },

  jumplist: {
    setRecents: request<(items: JumpListItem[]) => void>('jumplist:set-recents'),
  },

  servers: {
    fetch: request<() => ServerList>('servers:fetch'),
    fetchOne: request<(id: number) => ServerDetail>('servers:fetch-one'),
    trackIpCopy: request<(id: number) => void>('servers:track-ip-copy'),
    installModpack: INSTALL_SERVER_MODPACK,
  },

  news: {
    fetch: request<(url?: string) => NewsFeed>('news:fetch'),
  },

  remoteConfig: {
    fetch: request<() => RemoteConfig>('remote-config:fetch'),
  },

  game: {
    /** Answers once the game's process has started, or the start has failed. */
    launch: request<(instanceId: string) => LaunchResult>('game:launch'),
    launchQuickplay:
      request<(instanceId: string, target: QuickplayTarget) => LaunchResult>(
        'game:launch-quickplay',
      ),
    stop: request<(instanceId: string) => void>('game:stop'),
    stopAll: request<() => void>('game:stop-all'),
    getState: request<(instanceId: string) => GameSessionState>('game:get-state'),
    /** Ids of instances whose game runs or is about to. */
    getRunning: request<() => string[]>('game:get-running'),
    /** The game's output. If it is long, lines in the middle are left out. */
    getLog: request<(instanceId: string) => string[]>('game:get-log'),
    getSession: request<(instanceId: string) => GameSession>('game:get-session'),
    /**
     * Ids of instances whose game crashed while no window was open. Each is told only once; the crash
     * reports follow as events.
     */
    takeUnseenCrashes: request<() => string[]>('game:take-unseen-crashes'),
    /** Games that failed to start while no page waited for the answer. Each is told only once. */
    takeFailedStarts: request<() => FailedStart[]>('game:take-failed-starts'),
    /** Mods that the scan before a launch has deleted. Each is told only once. */
    takeRemovedMods: request<() => RemovedMod[]>('game:take-removed-mods'),
    isRunning: request<(instanceId: string) => boolean>('game:is-running'),
    isInstalled: request<(instanceId: string) => InstalledAnswer>('game:is-installed'),
    install:
      request<(instanceId: string, next?: LaunchAfterInstall) => GameInstallResult>('game:install'),
    repair: request<(instanceId: string) => GameInstallResult>('game:repair'),
    getDefaultJvmArgs: request<(instanceId: string) => DefaultJvmArgs>('game:get-default-jvm-args'),
    getRecommendedJavaComponent: request<(instanceId: string) => string | null>(
      'game:get-recommended-java-component',
    ),
    openCrashReport:
      request<(instanceId: string, filename: string) => SuccessResult>('game:open-crash-report'),
    shareCrashReport:
      request<(instanceId: string, filename: string) => ShareLogResult>('game:share-crash-report'),
    shareLog: request<(instanceId: string, text: string) => ShareLogResult>('game:share-log'),
    applyCrashFix:
      request<(instanceId: string, fixId: CrashFixId) => CrashFixResult>('game:apply-crash-fix'),
    onStateChange: event('game:state-changed'),
    onOutput: event('game:output'),
    onModsRemoved: event('game:mods-removed'),
    onFailedStart: event('game:failed-start'),
    onCrashDetected: event('crash:report-detected'),
  },

  /** Both answer null when the user cancels. */
  dialog: {
    openFile: request<(options?: OpenFileOptions) => string | null>('dialog:open-file', [{}]),
    openDirectory: request<(options?: OpenDirectoryOptions) => string | null>(
      'dialog:open-directory',
      [{}],
    ),
  },

  dataDir: {
    get: request<() => DataDirInfo>('data-dir:get'),
    /** Whether the folder holds a library already: `change` then opens that and moves nothing. */
    isLibrary: request<(folder: string) => boolean>('data-dir:is-library'),
    /** Restarts the program, which then moves its data to the folder or opens the library there. */
    change: request<(folder: string) => DataDirChangeResult>('data-dir:change'),
    /** Tells what the user chose after the program had failed to reach or move its data. */
    recover: request<(choice: 'retry' | 'fallback') => void>('data-dir:recover'),
  },

  migration: {
    getInitialStateSync: syncRequest<() => DataDirMigrationStatus>('migration:get-initial-state'),
    onStatus: event('migration:status'),
  },

  utils: {
    /** The real path of a dropped or picked file; empty when it has none. */
    getPathForFile: local<(file: PickedFile) => Promise<string>>(),
  },

  storage: {
    getSummary: request<() => StorageSummary>('storage:get-summary'),
    /** Answers when all sizes were sent as events, or when a newer call has stopped this one. */
    computeSizes: request<() => void>('storage:compute-sizes'),
    clearShared: request<(folderId: string) => SuccessResult>('storage:clear-shared'),
    clearCache: request<() => ClearCacheResult>('storage:clear-cache'),
    onItemSize: event('storage:item-size'),
  },

  /** An entry is named by `id` and `configId`, or by `id` and `type` if `configId` is left out. */
  quickplay: {
    getInstances: request<() => QuickplayEntry[]>('quickplay:get-instances'),
    removeInstance: request<(id: string, type: QuickplayType, configId?: string | null) => void>(
      'quickplay:remove-instance',
    ),
    setPinned:
      request<(id: string, type: QuickplayType, pinned: boolean, configId?: string | null) => void>(
        'quickplay:set-pinned',
      ),
    updateInstance: request<
      (id: string, type: QuickplayType, changes: QuickplayChanges, configId?: string | null) => void
    >('quickplay:update-instance'),
    /** The icon as a data URL. */
    getWorldIcon: request<(instanceId: string, folderName: string) => string | null>(
      'quickplay:get-world-icon',
    ),
    /** Removes entries whose instance or world no longer exists. */
    checkWorlds: request<() => void>('quickplay:check-worlds'),
    clearAllData: request<() => SuccessResult>('quickplay:clear-all-data'),
    onUpdate: event('quickplay:updated'),
  },

  content: CONTENT_API,
  installation: INSTALLATION_API,
} as const;

/** `window.api`, as pages see it. */
export type Api = PageSide<typeof API>;
