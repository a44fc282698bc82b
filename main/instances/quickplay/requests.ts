/*
 * Answers the windows' requests about the quickplay list and passes changes of the list on to
 * them. Requests for entries apply to the account that is active when they arrive; the manager
 * itself keeps lists of several accounts. Types are checked before an entry is looked up.
 */
import { API } from '../../../bridge/api.ts';
import type { QuickplayType } from '../../../bridge/records/quickplay.ts';
import { getAccountManager } from '../../accounts/signin/account-manager.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { readWorldIcon } from '../../content/worlds/world-icon.ts';
import { broadcastToWindows, serve } from '../../core/bridge.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { toQuickplayType } from './quickplay-file.ts';
import { getQuickplayManager } from './quickplay-manager.ts';

const log = createLogger('Quickplay');

export function registerQuickplayRequests(): void {
  const quickplay = getQuickplayManager();
  quickplay.onUpdate((accountKey, entries) => {
    // A finished run can change the list of an account that is no longer active. The windows show
    // the active one's, so other lists aren't sent.
    if (accountKey === getAccountManager().getActiveAccount()?.uuid) {
      broadcastToWindows('quickplay:updated', entries);
    }
  });

  // Runs while the arguments of a manager call are evaluated, so the manager is initialized before
  // its method starts.
  const activeAccountKey = (): string => {
    const uuid = getAccountManager().getActiveAccount()?.uuid;
    if (!uuid) throw new Error('No active account');
    quickplay.initialize();
    return uuid;
  };
  serve(API.quickplay, {
    getInstances() {
      try {
        // Without an active account the list is simply empty. The requests that change something
        // let the error through.
        return quickplay.getInstances(activeAccountKey());
      } catch (error) {
        log.debug('No quickplay entries:', errorMessage(error));
        return [];
      }
    },
    removeInstance(id, type, configId) {
      checkType(type);
      quickplay.removeInstance(activeAccountKey(), { id, type, configId });
    },
    setPinned(id, type, pinned, configId) {
      checkType(type);
      quickplay.setPinned(activeAccountKey(), { id, type, configId }, pinned);
    },
    updateInstance(id, type, changes, configId) {
      checkType(type);
      quickplay.updateInstance(activeAccountKey(), { id, type, configId }, changes);
    },
    getWorldIcon(instanceId, folderName) {
      const instance = getInstanceManager().getInstance(instanceId);
      return instance && folderName ? readWorldIcon(instance, folderName) : null;
    },
    checkWorlds: () => quickplay.forgetGone(activeAccountKey()),
    async clearAllData() {
      try {
        // Needs no active account, since it clears the lists of all. Failure is returned as a
        // result, not thrown.
        await quickplay.clearAllData();
        return { success: true };
      } catch (error) {
        return { success: false, error: errorMessage(error) || 'Unknown error' };
      }
    },
  });
}

/** Throws for an unknown type. Otherwise a request could find no entry, and silently do nothing. */
function checkType(type: QuickplayType): void {
  if (!toQuickplayType(type)) throw new Error(`Invalid quickplay type: ${type}`);
}
