/**
 * Gives code access to services that it may not import (see ARCHITECTURE.md). Each service's module
 * hands the service over here when it loads, and `main/start.ts` loads them all. Code that may
 * import a service uses the service's own getter instead.
 */
import type { GameType } from '../../bridge/game-types.ts';
import type { InstalledAnswer } from '../../bridge/records/game.ts';
import type { InstallJob } from '../../bridge/records/installation.ts';
import type {
  CreateInstanceRequest,
  InstancePatch,
  InstanceRecord,
} from '../../bridge/records/instances.ts';
import { providedService } from '../base/service.ts';
import type { PlatformWindow } from '../platform/platform.ts';

export interface Instances {
  getInstance(id: string): InstanceRecord | null;
  /** In the library's order. */
  getInstances(): InstanceRecord[];
  /** Removes fields that `patch` sets to undefined, except those that every instance must have. */
  updateInstance(id: string, patch: InstancePatch): InstanceRecord;
  getInstanceDirectory(id: string): string;
  /**
   * Returns the game version that an instance plays; null when it is unknown. This works for
   * built-in instances too, although their records name no version.
   */
  getGameVersion(id: string): Promise<string | null>;
  /** The manifest tells what lies in the instance's content folders. */
  getManifestPath(id: string): string;
  ensureManifestsDirectory(): string;
  /** Returns as soon as the instance exists; its installation goes on. */
  createInstance(wanted: CreateInstanceRequest): Promise<InstanceRecord>;
  /** Reserves an id for a new instance, so that no other instance gets the same one. */
  allocateInstanceId(name: string): string;
  /** Ends the reservation of an id: the instance was made, or won't be. */
  releaseInstanceId(id: string): void;
  /** Adds the instance and installs game files in the background. The caller fills its folder. */
  importCustomInstance(imported: InstanceImport): Promise<InstanceRecord>;
}

/** An instance of another launcher. */
export interface InstanceImport extends Pick<
  InstanceRecord,
  | 'id'
  | 'directory'
  | 'name'
  | 'icon'
  | 'minecraftVersion'
  | 'memoryMax'
  | 'jvmArgs'
  | 'resolution'
  | 'javaPath'
> {
  /** The version's JSON file must already lie in the launcher's `versions` folder. */
  versionId: string;
  gameType?: GameType;
}

export interface Installations {
  /** Whether a job of the instance waits or runs. */
  isInstalling(instanceId: string): boolean;
  /** Returns the jobs that wait and the one that runs. */
  getAllJobs(): InstallJob[];
}

export interface Games {
  getRunningCount(): number;
  getRunningInstances(): string[];
  isRunning(instanceId: string): boolean;
  /** The game runs, or a launch is under way: nobody else may change the instance's files. */
  isLaunchingOrRunning(instanceId: string): boolean;
  isAnyLaunchingOrRunning(): boolean;
  isAnyLaunching(): boolean;
  /** A game has crashed while no window could show it. */
  hasUnseenCrash(): boolean;
  /** Returns instances with an unseen crash so recent that a desktop notice may still be due. */
  getFreshCrashes(): string[];
  /**
   * Called when the player closes the main window, which would end the program. Returns true while
   * games run or start: the window is then only hidden, and the program ends after the last game.
   */
  closeAfterLastGame(window: PlatformWindow): boolean;
  /** Whether "Play" would first install a newer version, for a built-in instance. */
  isNewVersionDue(instance: InstanceRecord): Promise<boolean>;
  isInstalled(instanceId: string): Promise<InstalledAnswer>;
  /** Forgets the last run of an instance. */
  clearSessionLog(instanceId: string): void;
  /** Called when a version's files were installed anew. Without an id, this means all versions. */
  invalidateVerificationCache(versionId?: string): void;
}

/** The imports from other launchers. */
export interface Imports {
  isAnyRunning(): boolean;
}

export interface SignIns {
  /** Whether somebody is signing in. A sign-in that takes unusually long counts as given up. */
  readonly isSigningIn: boolean;
}

export interface DiscordFollower {
  /** Called when the setting for the Discord presence has changed. */
  reload(): void;
}

export const [getInstances, provideInstances] = providedService<Instances>('The instance manager');

export const [getInstallations, provideInstallations] = providedService<Installations>(
  'The installation manager',
);

export const [getGames, provideGames] = providedService<Games>('The game runner');

export const [getImports, provideImports] = providedService<Imports>(
  'The import from other launchers',
);

export const [getSignIns, provideSignIns] = providedService<SignIns>('The account manager');

export const [getDiscordPresence, provideDiscordPresence] =
  providedService<DiscordFollower>('The Discord presence');
