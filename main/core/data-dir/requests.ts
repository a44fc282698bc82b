/*
 * Connects the pages with the data folder by handing their requests on with the paths of this run.
 * A recovery choice goes to the `DataDirStartup` from `getDataDirStartup`, whose pending question
 * it answers.
 */
import path from 'node:path';
import { API } from '../../../bridge/api.ts';
import { systemClock } from '../../base/clock.ts';
import { Installation } from '../../platform/installation.ts';
import { serve } from '../bridge.ts';
import { BOOT_FILE, DATA_DIR, DEFAULT_DATA_DIR, PROGRAM_DIR } from '../paths.ts';
import { getInstallations } from '../registry.ts';
import { restart, whenIdle } from '../restart.ts';
import { changeDataDir, makeRoom, writeWithRoom } from './change.ts';
import { isLibrary } from './data-folder.ts';
import { isReadableName } from './readable-name.ts';
import { getDataDirStartup } from './startup.ts';

/** Long enough for the answer to reach the page before the restart, even on a busy machine. */
const RESTART_DELAY_MS = 500;

export function registerDataDirRequests(): void {
  const startup = getDataDirStartup();
  serve(API.dataDir, {
    get: () => ({ current: DATA_DIR, default: DEFAULT_DATA_DIR }),
    isLibrary: (folder) => isLibrary(path.resolve(folder), DEFAULT_DATA_DIR),
    change: (folder) =>
      changeDataDir(folder, {
        bootFile: BOOT_FILE,
        dataDir: DATA_DIR,
        defaultDataDir: DEFAULT_DATA_DIR,
        programDir: Installation.of(PROGRAM_DIR)?.folder ?? PROGRAM_DIR,
        // Asked anew at each call, so it counts the jobs of that moment.
        isInstalling: () => getInstallations().getAllJobs().length > 0,
        isReadableName,
        makeRoom,
        // `isWanted` is asked after the delay and the wait for idleness, so a change that is no
        // longer wanted by then causes no restart.
        restart: (isWanted) =>
          void systemClock.after(RESTART_DELAY_MS, () => whenIdle(() => isWanted() && restart())),
      }),
    // `recover` records a fallback before it drops the question, so a failed write leaves the
    // question open.
    recover: (choice) => writeWithRoom(() => startup.recover(choice), { makeRoom }),
  });
  // Read at each call, since every change of phase puts a new object in `status`.
  serve(API.migration, { getInitialStateSync: () => startup.status });
}
