import path from 'node:path';
import { createLogger } from '../core/log.ts';
import { platformInfo } from '../core/platform-info.ts';
import { DesktopApp } from './app.ts';
import { BrowserHost } from './browser/host.ts';
import { PageServer } from './page-server.ts';
import type { Platform } from './platform.ts';
import { DesktopScreens } from './screens.ts';
import { KeyringSecrets, openSystemKeyring } from './secrets.ts';
import { SingleCopy } from './single-copy.ts';
import { DesktopWindows } from './windows.ts';
import { RecordingPlatform } from './recording.ts';

const log = createLogger('Desktop');

export interface DesktopOptions {
  /** The launcher's own folder. */
  userDataDir: string;
  /** Profile of the browser that draws the windows. */
  profileDir: string;
  /** The built pages. */
  pagesDir: string;
  /** The program's picture on its windows. */
  iconFile?: string;
}

/** The desktop of this machine, with an installed browser for the windows. */
export function createDesktopPlatform(options: DesktopOptions): Platform {
  const isHeadless = chooseHeadless();
  const screens = new DesktopScreens(path.join(options.profileDir, 'screens.json'));
  const host = new BrowserHost({
    profileDir: options.profileDir,
    isHeadless,
    debuggingPort: debuggingPort(process.env.TARNWICK_DEVTOOLS_PORT),
    onStart: () => undefined,
    onEvent: () => undefined,
  });
  const windows = new DesktopWindows({
    host,
    server: new PageServer(options),
    screens,
    onAllClosed: () => app.reportAllClosed(),
  });
  const app = new DesktopApp({
    host,
    copy: new SingleCopy(options.userDataDir),
    closeWindows: () => {
      for (const window of windows.list()) window.destroy();
    },
  });
  const rest = new RecordingPlatform();
  return {
    app,
    windows,
    screen: screens,
    secrets: new KeyringSecrets({
      openKeyring: () => openSystemKeyring('secrets'),
      keyFile: path.join(options.userDataDir, 'secrets.key'),
    }),
    dialogs: rest.dialogs,
    shell: rest.shell,
    system: rest.system,
  };
}

function chooseHeadless(): boolean {
  if (process.env.TARNWICK_HEADLESS === '1') return true;
  if (!platformInfo.isLinux || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return false;
  console.log('No display was found: the windows are not visible.');
  log.info('No display was found: the windows are not visible');
  return true;
}

function debuggingPort(text: string | undefined): number | undefined {
  const port = Number(text);
  return Number.isInteger(port) && port > 0 && port < 65_536 ? port : undefined;
}
