import { API } from '../../../bridge/api.ts';
import { serve } from '../../core/bridge.ts';
import { appSettings } from '../../core/settings.ts';
import { loadUpdateCheckCache } from './update-cache.ts';
import { getUpdateChecker } from './update-checker.ts';

/** These requests only look for updates. `main/instances` has those that install them. */
export function registerUpdateRequests(): void {
  const checker = getUpdateChecker();
  serve(API.content.updates, {
    check: (instanceId, forceRefresh = false) =>
      checker.checkModUpdates(instanceId, { forceRefresh }),
    getCached(instanceId) {
      const { mods, modpack } = loadUpdateCheckCache(instanceId);
      // Updates that were found with another setting for betas may not be wanted now.
      const isCurrent = mods?.includePrereleases === appSettings.allowUnstableModUpdates;
      return { mods: isCurrent ? mods : null, modpack };
    },
    checkModpack: (instanceId, forceRefresh = false) =>
      checker.checkModpackUpdate(instanceId, { forceRefresh }),
    previewModpack: (instanceId) => checker.previewModpackUpdate(instanceId),
  });
}
