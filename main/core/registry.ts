/**
 * What code in lower rooms asks of services in higher ones, which it must not import. Each service's
 * module hands the service over here when it loads, and `main/start.ts` loads them all. Rooms at or
 * above a service import its own getter instead.
 */
import type { GameType } from '../../bridge/game-types.ts';
import type { InstallJob } from '../../bridge/records/installation.ts';
import type {
  CreateInstanceRequest,
  InstancePatch,
  InstanceRecord,
} from '../../bridge/records/instances.ts';
import { providedService } from '../base/service.ts';
import type { PlatformWindow } from '../platform/platform.ts';
import { isAnyInstanceLocked } from './instance-lock.ts';

/** What others ask of the instances. */
export interface Instances {
  getInstance(id: string): InstanceRecord | null;
  /** In the library's order. */
  getInstances(): InstanceRecord[];
  /** A field given as `undefined` is removed, unless every instance needs it. */
  updateInstance(id: string, patch: InstancePatch): InstanceRecord;
  getInstanceDirectory(id: string): string;
  /**
   * The game version that an instance really plays, also a built-in one, whose record names none.
   * Null when that can't be found out.
   */
  getGameVersion(id: string): Promise<string | null>;
  /** Of the manifest that tells what lies in the instance's content folders. */
  getManifestPath(id: string): string;
  ensureManifestsDirectory(): string;
  /** Returns as soon as the instance exists; its installation goes on. */
  createInstance(wanted: CreateInstanceRequest): Promise<InstanceRecord>;
  /** An id for an instance that somebody is about to make. Nobody else gets the same one. */
  allocateInstanceId(name: string): string;
  /** The instance was made, or won't be. */
  releaseInstanceId(id: string): void;
  /** Adds the instance; its game files are installed in the background. Never touches its folder. */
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
  /** The id of a description in the shared versions folder. */
  versionId: string;
  gameType?: GameType;
}

/** What others ask of the installations. */
export interface Installations {
  /** Whether a job of the instance waits or runs. */
  isInstalling(instanceId: string): boolean;
  /** Those that wait and the one that runs. */
  getAllJobs(): InstallJob[];
}

/** What others ask of the games. */
export interface Games {
  getRunningCount(): number;
  getRunningInstances(): string[];
  isRunning(instanceId: string): boolean;
  /** The game runs, or a launch is under way: nobody else may change the instance's files. */
  isLaunchingOrRunning(instanceId: string): boolean;
  /** Of any instance. */
  isAnyLaunchingOrRunning(): boolean;
  isAnyLaunching(): boolean;
  /** A game has crashed while no window could show it. */
  hasUnseenCrash(): boolean;
  /** Instances whose game has crashed in the last moments, for a page that runs unseen. */
  getFreshCrashes(): string[];
  /**
   * Called when the player closes the main window, with which the program would end. Returns true while
   * games run or start: then the window is only hidden, and the program ends after the last game.
   */
  closeAfterLastGame(window: PlatformWindow): boolean;
  /** Whether "Play" would first install a newer version, for a built-in instance. */
  isNewVersionDue(instance: InstanceRecord): Promise<boolean>;
  /** Forgets the last run of an instance. */
  clearSessionLog(instanceId: string): void;
  /** The files of a version, or of all, were installed anew. */
  invalidateVerificationCache(versionId?: string): void;
}

/** What others ask of the imports from other launchers. */
export interface Imports {
  isAnyRunning(): boolean;
}

/** What others ask of the accounts. */
export interface SignIns {
  /** The browser shows the sign-in, and will probably come back to this program. */
  readonly isSigningIn: boolean;
}

/** What others ask of the Discord presence. */
export interface DiscordFollower {
  /** Follows a change of its setting. */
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

/** Whether a game is played, or work goes on that the program's end would break off. */
export function isWorkGoingOn(): boolean {
  return getGames().isAnyLaunchingOrRunning() || getSignIns().isSigningIn || wouldRestartBreakOff();
}

/**
 * Whether a restart would break work off. Games that run don't count: the next start takes them over.
 * Nor does a sign-in: a player who asks for a restart meanwhile has given it up.
 */
export function wouldRestartBreakOff(): boolean {
  return (
    getGames().isAnyLaunching() ||
    getInstallations().getAllJobs().length > 0 ||
    isWritingInstances()
  );
}

/** Whether work on the files of instances goes on, which the program's end would leave half done. */
export function isWritingInstances(): boolean {
  return getImports().isAnyRunning() || isAnyInstanceLocked();
}

export const [getDiscordPresence, provideDiscordPresence] =
  providedService<DiscordFollower>('The Discord presence');
