import type { AuthState } from './records/accounts.ts';
import type { CrashReport } from './records/crash.ts';
import type { FriendsAttributes, FriendsList, PresenceList } from './records/friends.ts';
import type { GameOutput, GameStateChanged } from './records/game.ts';
import type {
  InstallationCompleted,
  InstallationFailed,
  InstallationProgress,
} from './records/installation.ts';
import type { ScreenshotAdded } from './records/instance-files.ts';
import type { InstanceInstallFailed, InstancesChanged } from './records/instances.ts';
import type {
  JavaDownloadComplete,
  JavaDownloadError,
  JavaDownloadProgress,
} from './records/java.ts';
import type { ImportProgress } from './records/launcher-import.ts';
import type { PlaytimeSummary } from './records/playtime.ts';
import type { QuickplayEntry } from './records/quickplay.ts';
import type { Appearance, SkinPreset, SkinUpdated } from './records/skins.ts';
import type { DataDirMigrationStatus, StorageItemSize } from './records/storage.ts';
import type { UpdateLockState, UpdaterProgress, UpdaterStatus } from './records/updater.ts';

/** Every event that the back end sends to the windows, with its payload. */
export interface Events {
  'updater:status-changed': UpdaterStatus;
  'updater:lock-state-changed': UpdateLockState;
  'updater:download-progress': UpdaterProgress;
  'updater:downloaded': { version: string };
  'updater:auto-download-started': { version: string };
  /** Never sent: failures arrive in the status. */
  'updater:error': { message: string };

  /** A changed setting is in effect, but could not be written to the disk yet. */
  'settings:unsaved': Record<string, never>;

  'auth:state-changed': AuthState;
  /** No browser opened for a sign-in: the player can open this address by hand. */
  'auth:browser-missing': { address: string };
  'skin:updated': SkinUpdated;
  'skin:appearance-updated': Appearance;
  /** The active account's presets, in their order. */
  'skin-preset:updated': SkinPreset[];
  'friends:updated': FriendsList;
  'friends:presence-updated': PresenceList;
  'friends:attributes-updated': FriendsAttributes;

  'java:install-complete': { component: string };
  /** These three tell of Java runtimes only. */
  'download:progress': JavaDownloadProgress;
  'download:complete': JavaDownloadComplete;
  'download:error': JavaDownloadError;

  'instances:state-changed': InstancesChanged;
  'instance:installation-error': InstanceInstallFailed;
  'instances:screenshot-added': ScreenshotAdded;
  'instances:import-progress': ImportProgress;
  'playtime:summary-changed': PlaytimeSummary;
  /** The active account's entries, sorted. */
  'quickplay:updated': QuickplayEntry[];

  'game:state-changed': GameStateChanged;
  'game:output': GameOutput;
  /** The scan before a launch has deleted mods: `game.takeRemovedMods` answers which. */
  'game:mods-removed': Record<string, never>;
  /** A game could not be started: `game.takeFailedStarts` answers which. */
  'game:failed-start': Record<string, never>;
  'crash:report-detected': CrashReport;

  'installation:progress': InstallationProgress;
  'installation:complete': InstallationCompleted;
  'installation:error': InstallationFailed;

  'migration:status': DataDirMigrationStatus;
  'storage:item-size': StorageItemSize;
}
