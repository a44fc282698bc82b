/**
 * The long-lived services that code in lower rooms asks at call time. Only types are imported
 * here; each service's own module hands over its factory when it loads, and `main/start.ts`
 * loads them all.
 */
import type { AccountManager } from '../accounts/signin/account-manager.ts';
import { registeredService } from './service.ts';
import type { UpdateManager } from './updater/update-manager.ts';

/** What others ask of the game runner. */
export interface GameActivity {
  isRunning(instanceId: string): boolean;
  /** Their ids. */
  getRunningInstances(): string[];
}

/** What others ask of the Discord presence. */
export interface DiscordFollower {
  /** Follows a change of its setting. */
  reload(): void;
}

/** What lower rooms ask of the instance manager. */
export interface InstanceLookup {
  getInstance(id: string): { minecraftVersion: string } | null;
}

export const [getInstanceManager, registerInstanceManager] =
  registeredService<InstanceLookup>('The instance manager');

export const [getGameRunner, registerGameRunner] =
  registeredService<GameActivity>('The game runner');

export const [getUpdateManager, registerUpdateManager] =
  registeredService<UpdateManager>('The updater');

export const [getAccountManager, registerAccountManager] =
  registeredService<AccountManager>('The account manager');

export const [getDiscordPresence, registerDiscordPresence] =
  registeredService<DiscordFollower>('The Discord presence');
