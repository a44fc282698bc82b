/**
 * The long-lived services that code in lower rooms asks at call time. Only types are imported
 * here; each service's own module hands over its factory when it loads, and `main/start.ts`
 * loads them all.
 */
import type { AccountManager } from '../accounts/signin/account-manager.ts';
import type { InstallationManager } from '../instances/install/installation-manager.ts';
import type { GameRunner } from '../instances/launch/game-runner.ts';
import type { InstanceManager } from '../instances/records/instance-manager.ts';
import { registeredService } from './service.ts';
import type { UpdateManager } from './updater/update-manager.ts';

/** What others ask of the Discord presence. */
export interface DiscordFollower {
  /** Follows a change of its setting. */
  reload(): void;
}

export const [getInstanceManager, registerInstanceManager] =
  registeredService<InstanceManager>('The instance manager');

export const [getInstallationManager, registerInstallationManager] =
  registeredService<InstallationManager>('The installation manager');

export const [getGameRunner, registerGameRunner] = registeredService<GameRunner>('The game runner');

export const [getUpdateManager, registerUpdateManager] =
  registeredService<UpdateManager>('The updater');

export const [getAccountManager, registerAccountManager] =
  registeredService<AccountManager>('The account manager');

export const [getDiscordPresence, registerDiscordPresence] =
  registeredService<DiscordFollower>('The Discord presence');
