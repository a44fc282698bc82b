/*
 * Answers the pages' requests about installation jobs by handing them to the one installation
 * manager. Handlers under serve need only the request's arguments; the one under serveWindow also
 * needs the asking window, because its answer depends on it.
 */
import { API } from '../../../bridge/api.ts';
import { serve, serveWindow } from '../../core/bridge.ts';
import { isMainWindowAwake } from '../../core/windows/main-window.ts';
import { getInstallationManager } from './installation-manager.ts';
import { takeUnseenFailures } from './job-events.ts';

export function registerInstallationRequests(): void {
  const installer = getInstallationManager();
  serve(API.installation, {
    cancel: (instanceId) => installer.cancel(instanceId),
    getStatus: (instanceId) => installer.getJob(instanceId),
    getAll: () => installer.getAllJobs(),
  });
  serveWindow(API.installation, {
    // Only the main window's page can show these failures.
    takeUnseenFailures: (window) => (isMainWindowAwake(window) ? takeUnseenFailures() : []),
  });
}
