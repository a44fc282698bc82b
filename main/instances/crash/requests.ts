/*
 * Serves the request to open a crash report, once its instance is found.
 */
import { API } from '../../../bridge/api.ts';
import { serve } from '../../core/bridge.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { openCrashReport } from './crash-reports.ts';

export function registerCrashRequests(): void {
  serve(API.game, {
    openCrashReport(instanceId, filename) {
      const instance = getInstanceManager().getInstance(instanceId);
      if (!instance) return { success: false, error: 'Instance not found' };
      // This calls the imported function, not the method around it, whose name isn't in scope
      // here.
      return openCrashReport(instance, filename);
    },
  });
}
