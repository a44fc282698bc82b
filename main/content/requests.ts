/*
 * Brings the request handlers of the content areas together behind a single call.
 */
import { registerLauncherImportRequests } from './imports/requests.ts';
import { registerMalwareRequests } from './malware/requests.ts';
import { registerManagerRequests } from './manager/requests.ts';
import { registerPlatformRequests } from './platforms/requests.ts';
import { registerServerRequests } from './servers/requests.ts';
import { registerUpdateRequests } from './updates/requests.ts';
import { registerWorldRequests } from './worlds/requests.ts';

/** Called once at start-up. */
export function registerContentRequests(): void {
  // These run one after another with no `catch`, so one that throws keeps those below it from
  // being registered.
  registerLauncherImportRequests();
  registerMalwareRequests();
  registerManagerRequests();
  registerPlatformRequests();
  registerServerRequests();
  registerUpdateRequests();
  registerWorldRequests();
}
