/*
 * Declares the typed requests and events with which pages search for content, change what an
 * instance holds, check for updates, handle worlds and saved servers, run installations and import
 * from other launchers. Each request pairs a call signature with the name of the channel it goes
 * out on, and the work itself is done by whatever answers that channel. An event is given by name
 * alone, and its payload type stands under the same name in `Events`. The signatures are plain
 * TypeScript types that are gone at run time, so a changed channel name or signature has to be
 * changed on the answering side as well.
 */
import { event, request } from './members.ts';
import type {
  BulkContentResult,
  ContentRepairReport,
  ContentScanResult,
  ContentSelector,
  DependencyResolution,
  DiskSyncResult,
  DuplicateModGroup,
  FileIdentity,
  InstallContentOptions,
  InstallContentResult,
  ReconcileResult,
} from './records/content-changes.ts';
import type {
  CachedUpdates,
  ContentManifest,
  ContentSource,
  ContentType,
  CurseforgeCategory,
  ModpackLink,
  ModpackUpdate,
  ModpackUpdatePreview,
  ModrinthCategory,
  ModUpdate,
  ModUpdateCheckResult,
  Project,
  ProjectVersion,
  SearchQuery,
  SearchResult,
  VersionQuery,
} from './records/content.ts';
import type {
  SavedServerEntry,
  ServerModpackRequest,
  ServerModpackResult,
  ServerPingStatus,
} from './records/game-servers.ts';
import type {
  InstallationFailed,
  InstallJob,
  InstallResult,
  ModpackInstallRequest,
} from './records/installation.ts';
import type {
  ImportList,
  ImportRunResult,
  ImportSelection,
  ImportSourceId,
  PreviousVersionDetection,
  SharedGameDirAnalysis,
} from './records/launcher-import.ts';
import type { GameType } from './game-types.ts';
import type {
  OptifineFilePreview,
  OptifineImportRequest,
  PackFileImportRequest,
  PackFilePreview,
} from './records/pack-files.ts';
import type { SuccessResult } from './records/success-result.ts';
import type { WorldInfo, WorldOperationResult } from './records/worlds.ts';

/**
 * The digest that a file hash was made with. Both Modrinth requests that take hashes have it as an
 * optional last parameter, and the array after their channel name holds 'sha512' at that
 * parameter's position: second for `getVersionFromHash`, third for `batchCheckUpdates`. If a
 * parameter is added before it, the array needs another `undefined` to keep the positions in step.
 * The two digests of one file have nothing in common, so a caller with SHA-1 hashes has to pass
 * 'sha1'.
 */
type HashAlgorithm = 'sha1' | 'sha512';

/** Changes the item at `filePath` or, if no item has that path, the project's first item. */
type ChangeContent = (
  instanceId: string,
  projectId: string,
  source: ContentSource,
  filePath?: string,
) => SuccessResult;

// `manifest.checkModpackUpdate` and `updates.checkModpack` both send this request.
const checkModpackUpdate = 'content:check-modpack-update';

/**
 * Groups the requests by subject, and `as const` keeps the exact type of each member. Where a
 * signature has several plain string ids, the compiler can't notice swapped arguments:
 * `copyToInstance` takes the source before the target, while the world requests have the folder
 * name between the two instances. `mods.install` leaves `contentType` and `origin` out of its
 * options, and `manifest.installContent` accepts both. An answer typed with `null` has to be
 * checked before use. For `ChangeContent` members, pass `filePath` when a project may have several
 * items in the instance, or the first one is changed.
 */
export const CONTENT_API = {
  modrinth: {
    search: request<(query: SearchQuery) => SearchResult>('content:modrinth-search'),
    getProject: request<(idOrSlug: string) => Project | null>('content:modrinth-get-project'),
    getVersions: request<(projectId: string, query?: VersionQuery) => ProjectVersion[]>(
      'content:modrinth-get-versions',
    ),
    getVersion: request<(versionId: string) => ProjectVersion | null>(
      'content:modrinth-get-version',
    ),
    getChangelog: request<(versionId: string) => string>('content:modrinth-get-changelog'),
    getVersionFromHash: request<(hash: string, algorithm?: HashAlgorithm) => ProjectVersion | null>(
      'content:modrinth-get-version-from-hash',
      [undefined, 'sha512'],
    ),
    /** Answers with the newest suitable version for each installed file, by the file's hash. */
    batchCheckUpdates: request<
      (
        hashes: string[],
        wanted: { loaders: string[]; gameVersions: string[] },
        algorithm?: HashAlgorithm,
      ) => Record<string, ProjectVersion>
    >('content:modrinth-batch-check-updates', [undefined, undefined, 'sha512']),
    getCategories: request<(type: ContentType) => ModrinthCategory[]>(
      'content:modrinth-get-categories',
    ),
  },

  curseforge: {
    search: request<(query: SearchQuery) => SearchResult>('content:curseforge-search'),
    getProject: request<(id: string) => Project | null>('content:curseforge-get-project'),
    getVersions: request<(projectId: string, query?: VersionQuery) => ProjectVersion[]>(
      'content:curseforge-get-versions',
    ),
    getDownloadUrl: request<(projectId: string, fileId: string) => string | null>(
      'content:curseforge-get-download-url',
    ),
    getChangelog: request<(projectId: string, fileId: string) => string>(
      'content:curseforge-get-changelog',
    ),
    /** Answers with the matching versions, by fingerprint. */
    matchFingerprints: request<(fingerprints: number[]) => Record<string, ProjectVersion>>(
      'content:curseforge-match-fingerprints',
    ),
    setApiKey: request<(key: string) => void>('content:curseforge-set-api-key'),
    /** The user's own key, or an empty text. */
    getApiKey: request<() => string>('content:curseforge-get-api-key'),
    getCategories: request<(type: ContentType) => CurseforgeCategory[]>(
      'content:curseforge-get-categories',
    ),
  },

  mods: {
    install:
      request<
        (
          instanceId: string,
          version: ProjectVersion,
          project: Project,
          options?: Omit<InstallContentOptions, 'contentType' | 'origin'>,
        ) => InstallContentResult
      >('content:install-mod'),
    resolveDependencies: request<
      (instanceId: string, version: ProjectVersion, project: Project) => DependencyResolution
    >('content:resolve-dependencies'),
    findDuplicates: request<(instanceId: string) => DuplicateModGroup[]>(
      'content:find-duplicate-mods',
    ),
    remove: request<ChangeContent>('content:remove-mod'),
    toggle: request<ChangeContent>('content:toggle-mod'),
  },

  bulk: {
    setEnabled: request<
      (instanceId: string, items: ContentSelector[], enabled: boolean) => BulkContentResult
    >('content:bulk-set-enabled'),
    remove:
      request<(instanceId: string, items: ContentSelector[]) => BulkContentResult>(
        'content:bulk-remove',
      ),
    copyToInstance: request<
      (sourceId: string, targetId: string, items: ContentSelector[]) => BulkContentResult
    >('content:copy-to-instance'),
  },

  manifest: {
    get: request<(instanceId: string) => ContentManifest>('content:get-manifest'),
    getModpackLink: request<(instanceId: string) => ModpackLink | null>('content:get-modpack-link'),
    unlinkModpack: request<(instanceId: string) => boolean>('content:unlink-modpack'),
    setModpackLocked: request<(instanceId: string, locked: boolean) => boolean>(
      'content:set-modpack-locked',
    ),
    installContent:
      request<
        (
          instanceId: string,
          version: ProjectVersion,
          project: Project,
          options?: InstallContentOptions,
        ) => InstallContentResult
      >('content:install-content'),
    removeContent: request<ChangeContent>('content:remove-content'),
    toggleContent: request<ChangeContent>('content:toggle-content'),
    verifyAndRepair: request<(instanceId: string) => ContentRepairReport>(
      'content:verify-and-repair',
    ),
    syncWithDisk: request<(instanceId: string) => DiskSyncResult>('content:sync-with-disk'),
    refresh: request<(instanceId: string) => ReconcileResult>('content:refresh-instance'),
    reinstallMissing: request<
      (
        instanceId: string,
        projectId: string,
        source: ContentSource,
        filePath?: string,
      ) => InstallContentResult
    >('content:reinstall-missing'),
    /** Adds a file of the instance folder to the manifest. */
    importUnmanaged: request<
      (instanceId: string, filePath: string, identity: FileIdentity) => boolean
    >('content:import-unmanaged'),
    /** Leaves the file alone. */
    removeFromManifest: request<ChangeContent>('content:remove-from-manifest'),
    checkModpackUpdate: request<(instanceId: string) => ModpackUpdate | null>(checkModpackUpdate),
  },

  updates: {
    scanAndIdentify: request<(instanceId: string) => ContentScanResult>(
      'content:scan-identify-content',
    ),
    check:
      request<(instanceId: string, forceRefresh?: boolean) => ModUpdateCheckResult>(
        'content:check-updates',
      ),
    getCached: request<(instanceId: string) => CachedUpdates>('content:get-cached-updates'),
    checkModpack:
      request<(instanceId: string, forceRefresh?: boolean) => ModpackUpdate | null>(
        checkModpackUpdate,
      ),
    /** `surfaced`: the windows were told of the failure by an event. */
    applyModpack: request<(instanceId: string) => SuccessResult<unknown, { surfaced?: true }>>(
      'content:apply-modpack-update',
    ),
    previewModpack: request<(instanceId: string) => ModpackUpdatePreview | null>(
      'content:preview-modpack-update',
    ),
    apply:
      request<(instanceId: string, updates: ModUpdate[]) => { applied: number; failed: number }>(
        'content:apply-updates',
      ),
  },

  worlds: {
    listForInstance: request<(instanceId: string) => WorldInfo[]>('content:worlds-list'),
    delete:
      request<(instanceId: string, folderName: string) => WorldOperationResult>(
        'content:worlds-delete',
      ),
    copy: request<(fromId: string, folderName: string, toId: string) => WorldOperationResult>(
      'content:worlds-copy',
    ),
    move: request<(fromId: string, folderName: string, toId: string) => WorldOperationResult>(
      'content:worlds-move',
    ),
  },

  servers: {
    listForInstance: request<(instanceId: string) => SavedServerEntry[]>('content:servers-list'),
    status:
      request<(address: string) => SuccessResult<{ status: ServerPingStatus }>>(
        'content:servers-status',
      ),
  },
} as const;

/**
 * Installations can be followed in two ways. `start` keeps its caller waiting until the end,
 * whereas `importFromFile` answers early with an `instanceId`, so its caller learns the outcome
 * from the events or by asking `getStatus` with that id. The same id is what `cancel` takes.
 * `getStatus` may answer null, which callers have to handle. A page that calls
 * `takeUnseenFailures` must show or keep what it gets, because a second call won't repeat those
 * failures. The three event names must match keys of `Events`, where their payloads are typed.
 */
export const INSTALLATION_API = {
  /** Answers when the installation has ended. */
  start: request<(wanted: ModpackInstallRequest) => InstallResult>('installation:start-modpack'),
  /** Null for a file that is no modpack. */
  previewModpackFile: request<(filePath: string) => PackFilePreview | null>(
    'installation:preview-modpack-file',
  ),
  /** Answers as soon as the installation is queued. */
  importFromFile: request<(wanted: PackFileImportRequest) => { instanceId: string }>(
    'installation:import-modpack',
  ),
  importMmcPack: request<(wanted: PackFileImportRequest) => { instanceId: string }>(
    'installation:import-mmc-pack',
  ),
  previewOptifineFile: request<(filePath: string) => OptifineFilePreview>(
    'installation:preview-optifine-file',
  ),
  importOptifine: request<(wanted: OptifineImportRequest) => { instanceId: string }>(
    'installation:import-optifine',
  ),
  /** Answers whether there was something to cancel. */
  cancel: request<(instanceId: string) => boolean>('installation:cancel'),
  getStatus: request<(instanceId: string) => InstallJob | null>('installation:get-status'),
  getAll: request<() => InstallJob[]>('installation:get-all'),
  /** Installations that failed while the main window had no page. Each is told only once. */
  takeUnseenFailures: request<() => InstallationFailed[]>('installation:take-unseen-failures'),
  onProgress: event('installation:progress'),
  onComplete: event('installation:complete'),
  onError: event('installation:error'),
} as const;

/** Pages call this as `api.servers.installModpack`. It stands here with the other installations. */
export const INSTALL_SERVER_MODPACK =
  request<(wanted: ServerModpackRequest) => ServerModpackResult>('servers:install-modpack');

/** Pages reach these requests through `api.instances.launcherImport`. */
export const LAUNCHER_IMPORT_API = {
  getDefaultPath: request<(source: ImportSourceId) => string | null>(
    'instances:import-default-path',
  ),
  list: request<(source: ImportSourceId, root: string) => ImportList>('instances:import-list'),
  detectTarnwick3: request<() => PreviousVersionDetection>('instances:import-detect-tarnwick3'),
  analyzeShared: request<
    (sharedGameDir: string, items: { id: string; gameType: GameType }[]) => SharedGameDirAnalysis
  >('instances:import-analyze-shared'),
  run: request<
    (source: ImportSourceId, root: string, selections: ImportSelection[]) => ImportRunResult[]
  >('instances:import-run'),
  onProgress: event('instances:import-progress'),
} as const;
