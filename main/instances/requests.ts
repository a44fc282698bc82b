import { registerCrashRequests } from './crash/requests.ts';
import { registerFileRequests } from './files/requests.ts';
import { registerInstallationRequests } from './install/requests.ts';
import { registerKeybindRequests } from './keybinds/requests.ts';
import { registerGameRequests } from './launch/requests.ts';
import { registerOptifineRequests } from './loaders/requests.ts';
import { registerPackRequests } from './packs/requests.ts';
import { registerQuickplayRequests } from './quickplay/requests.ts';
import { registerRecordRequests } from './records/requests.ts';
import { registerSharingRequests } from './sharing/requests.ts';
import { registerStorageRequests } from './storage/requests.ts';

/** Called once at start-up. The requests of each subject are in its own folder. */
export function registerInstanceRequests(): void {
  registerRecordRequests();
  registerInstallationRequests();
  registerOptifineRequests();
  registerPackRequests();
  registerCrashRequests();
  registerFileRequests();
  registerGameRequests();
  registerKeybindRequests();
  registerQuickplayRequests();
  registerSharingRequests();
  registerStorageRequests();
}
