import { registerCrashRequests } from './crash/requests.ts';
// Hands its factory to the registry, like the next.
import './install/installation-manager.ts';
import './records/instance-manager.ts';
import { registerInstallationRequests } from './install/requests.ts';
import { registerGameIpc } from './launch/requests.ts';
import { registerQuickplayIpc } from './quickplay/requests.ts';
import { registerRecordRequests } from './records/requests.ts';

/** Called once at start-up. Each subject of the instances has its requests beside it. */
export function registerInstanceIpc(): void {
  registerRecordRequests();
  registerInstallationRequests();
  registerCrashRequests();
  registerGameIpc();
  registerQuickplayIpc();
}
