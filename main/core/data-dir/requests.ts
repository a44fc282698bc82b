import { API } from '../../../bridge/api.ts';
import { systemClock } from '../../base/clock.ts';
import { serve } from '../bridge.ts';
import { BOOT_FILE, DATA_DIR, DEFAULT_DATA_DIR } from '../paths.ts';
import { getInstallations } from '../registry.ts';
import { restart, whenIdle } from '../restart.ts';
import { changeDataDir } from './change.ts';
import { getDataDirStartup } from './startup.ts';

/** The answer reaches the page before that. */
const RESTART_DELAY_MS = 150;

/** Where the data folder lies, and whether it is being moved. */
export function registerDataDirRequests(): void {
  const startup = getDataDirStartup();
  serve(API.dataDir, {
    get: () => ({ current: DATA_DIR, default: DEFAULT_DATA_DIR }),
    change: (folder) =>
      changeDataDir(folder, {
        bootFile: BOOT_FILE,
        dataDir: DATA_DIR,
        defaultDataDir: DEFAULT_DATA_DIR,
        isInstalling: () => getInstallations().getAllJobs().length > 0,
        restart: () => void systemClock.after(RESTART_DELAY_MS, () => whenIdle(restart)),
      }),
    recover: (choice) => startup.recover(choice),
  });
  serve(API.migration, { getInitialStateSync: () => startup.status });
}
