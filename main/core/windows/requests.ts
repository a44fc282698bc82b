/*
 * Connects the pages' requests for windows, app information, dialogs, links and the jump list to
 * the code that answers them. Handlers registered with `serveWindow` also receive a window, which
 * they control or pass to a dialog as its second argument. Arguments come from pages, so some are
 * checked at runtime in spite of their types.
 */
import { API } from '../../../bridge/api.ts';
import { createLogger } from '../../base/log.ts';
import { getPlatform } from '../../platform/current.ts';
import { hasAnalyticsCollector } from '../analytics/analytics.ts';
import { serve, serveWindow } from '../bridge.ts';
import { buildSettings } from '../build-settings.ts';
import { endpointTable } from '../endpoints.ts';
import { MIN_GAME_MEMORY_MB, recommendedMaxMemoryMb, totalMemoryMb } from '../memory.ts';
import { restartWhenDone } from '../restart.ts';
import { VERSION } from '../version.ts';
import { showConsoleWindow } from './console-windows.ts';
import { getJumpListManager } from './jump-list.ts';

const log = createLogger('Windows');

export function registerAppWindowRequests(): void {
  serveWindow(API.windowControls, {
    minimize: (window) => window.minimize(),
    // Works as a toggle: on a maximised window the same request restores it.
    maximize: (window) => (window.isMaximized ? window.restore() : window.maximize()),
    close: (window) => window.close(),
    // `void` drops the returned window, so the request's answer is undefined.
    openConsole: (_window, instanceId) => void showConsoleWindow(instanceId),
  });
  serve(API.app, {
    getVersion: () => VERSION,
    getFeatures: () => ({
      analytics: hasAnalyticsCollector(),
      discord: buildSettings.discordApplicationId !== '',
      servers: endpointTable.SERVERS_API_URL !== '',
    }),
    getGpuStatus,
    getMemoryInfo: () => ({
      totalMB: totalMemoryMb(),
      autoMB: recommendedMaxMemoryMb(),
      minMB: MIN_GAME_MEMORY_MB,
    }),
    restart: restartWhenDone,
  });
  serve(API.system, { openExternal });
  serveWindow(API.dialog, {
    openFile: async (window, { title, defaultPath, filters, properties = ['openFile'] } = {}) => {
      const [first] = await getPlatform().dialogs.open(
        {
          title: title || 'Select File',
          select: properties.includes('openDirectory') ? 'folder' : 'files',
          ...(defaultPath ? { defaultPath } : {}),
          ...(filters ? { filters } : {}),
          multiple: properties.includes('multiSelections'),
        },
        window,
      );
      // Even with `multiSelections` only the first path is returned. An empty answer becomes null.
      return first ?? null;
    },
    openDirectory: async (window, { title, defaultPath } = {}) => {
      const [first] = await getPlatform().dialogs.open(
        {
          title: title || 'Select Directory',
          select: 'folder',
          ...(defaultPath ? { defaultPath } : {}),
        },
        window,
      );
      return first ?? null;
    },
  });
  serve(API.jumplist, {
    setRecents: async (items) => {
      // Anything but an array is ignored, because `setRecents` calls array methods on it at once.
      if (Array.isArray(items)) await getJumpListManager().setRecents(items);
    },
  });
}

async function getGpuStatus(): Promise<{ softwareRendering: boolean }> {
  try {
    const features = await getPlatform().system.gpuFeatures();
    // Looks for the word anywhere in the status, so `disabled_software` counts. A feature that
    // isn't reported counts as not software.
    const isSoftware = (feature: string): boolean =>
      features[feature]?.toLowerCase().includes('software') ?? false;
    return { softwareRendering: isSoftware('gpu_compositing') || isSoftware('webgl') };
  } catch (error) {
    log.debug('GPU status unknown:', error);
    // A failed query is answered like hardware rendering, so the page gets a result instead of an
    // error.
    return { softwareRendering: false };
  }
}

async function openExternal(url: string): Promise<void> {
  if (typeof url !== 'string' || !/^https?:\/\//i.test(url)) return;
  try {
    await getPlatform().shell.openExternal(url);
  } catch (error) {
    log.error('Could not open a link in the browser:', error);
  }
}
