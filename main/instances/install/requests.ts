import { API } from '../../../bridge/api.ts';
import { serve } from '../../core/bridge.ts';
import { getInstallationManager } from './installation-manager.ts';

/** What the windows ask of installations that are under way. */
export function registerInstallationRequests(): void {
  const installer = getInstallationManager();
  serve(API.installation, {
    cancel: (instanceId) => installer.cancel(instanceId),
    getStatus: (instanceId) => installer.getJob(instanceId),
    getAll: () => installer.getAllJobs(),
  });
}
