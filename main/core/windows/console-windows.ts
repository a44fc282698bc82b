/*
 * Keeps at most one live console window for each instance id. A request looks in the shared map
 * first and brings a live window forward; otherwise it creates, stores and shows a new one, whose
 * entry goes when it closes.
 */
import { createLogger } from '../../base/log.ts';
import { getPlatform } from '../../platform/current.ts';
import type { PlatformWindow } from '../../platform/platform.ts';
import { bringForward } from './any-window.ts';
import { BACKGROUND_COLOR } from './main-window.ts';

const log = createLogger('Windows/Console');

const windows = new Map<string, PlatformWindow>();

/** Opens an instance's game console, or brings it forward if it is open already. */
export function showConsoleWindow(instanceId: string): PlatformWindow {
  log.debug(`Creating console window for instance: ${instanceId}`);
  const open = windows.get(instanceId);
  // An entry alone isn't enough: a destroyed window is passed over and its entry replaced below.
  if (open && !open.isDestroyed) {
    log.debug(`Console window already exists for instance: ${instanceId}, focusing`);
    bringForward(open);
    return open;
  }
  const window = getPlatform().windows.create({
    page: 'console.html',
    query: { instanceId },
    width: 900,
    height: 600,
    minWidth: 600,
    minHeight: 400,
    backgroundColor: BACKGROUND_COLOR,
  });
  windows.set(instanceId, window);
  window.on('closed', () => {
    // The comparison protects a newer window: a late event from a replaced one must not remove its
    // successor's entry.
    if (windows.get(instanceId) === window) windows.delete(instanceId);
  });
  window.show();
  return window;
}
