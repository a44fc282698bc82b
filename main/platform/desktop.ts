/*
 * Assembles the parts of a desktop into one Platform and joins them through callbacks, after
 * deciding once whether the windows can be seen at all. The parts depend on each other in a
 * circle: the browser host passes its events to the downloads, the downloads ask through the
 * dialogs, and the dialogs draw on the host. Closures break that circle, because they read a
 * constant only when called, by which time it must have been initialised. Registering the program,
 * watching the bus for its end and starting the shell wait until startShell is called.
 */
import { homedir } from 'node:os';
import path from 'node:path';
import { errorMessage } from '../base/errors.ts';
import { createLogger } from '../base/log.ts';
import { platformInfo } from '../base/platform-info.ts';
import { service } from '../base/service.ts';
import { DesktopApp } from './app.ts';
import { BrowserHost } from './browser/host.ts';
import { keepProgramApp } from './darwin/program-app.ts';
import { showMacFileDialog } from './darwin/script.ts';
import { DesktopDialogs } from './dialogs.ts';
import { PageDownloads } from './downloads.ts';
import { DBus } from './linux/dbus.ts';
import { keepProgramEntry } from './linux/desktop-entry.ts';
import { linuxFileDialogs } from './linux/file-dialogs.ts';
import type { Installation } from './installation.ts';
import { PageServer } from './page-server.ts';
import type { Platform } from './platform.ts';
import { DesktopScreens } from './screens.ts';
import { KeyringSecrets, openSystemKeyring } from './secrets.ts';
import { DesktopShell } from './shell.ts';
import { SingleCopy } from './single-copy.ts';
import { onSystemColorScheme, systemColorScheme } from './system-theme.ts';
import { DesktopSystem } from './system.ts';
import { windowsFileDialogs } from './win32/file-dialogs.ts';
import { TaskbarButtons } from './win32/taskbar-buttons.ts';
import { DesktopWindows } from './windows.ts';

const log = createLogger('Desktop');

export interface DesktopOptions {
  /** The launcher's own folder. */
  userDataDir: string;
  /** Profile of the browser that draws the windows. */
  profileDir: string;
  /** The built pages. */
  pagesDir: string;
  /** Undefined if the program runs from its sources. */
  installation?: Installation | undefined;
  iconFile?: string;
  /** The folder for all programs' data. Without it, the desktop isn't told of the program. */
  dataHome?: string | undefined;
}

/** The desktop of this machine, with an installed browser for the windows. */
export function createDesktopPlatform(options: DesktopOptions): Platform {
  const isHeadless = chooseHeadless();
  const bus = service(connectBus);
  const server = new PageServer(options);
  const screens = new DesktopScreens(path.join(options.profileDir, 'screens.json'));
  const host = new BrowserHost({
    profileDir: options.profileDir,
    isHeadless,
    debuggingPort: debuggingPort(process.env.TARNWICK_DEVTOOLS_PORT),
    // `downloads` is declared further down, so this callback and the next must not run while
    // createDesktopPlatform is still executing: reading the constant too early throws a
    // ReferenceError.
    onStart: (connection) => downloads.watch(connection),
    onEvent: (method, params) => downloads.receive(method, params),
  });
  // Stays undefined on other systems and in headless mode, and the code below uses that as its
  // test for Windows dialogs.
  const taskbar: TaskbarButtons | undefined =
    platformInfo.isWindows && !isHeadless
      ? new TaskbarButtons({
          browserProcess: () => host.processId,
          identity: () => app.identity,
        })
      : undefined;
  const dialogs = new DesktopDialogs({
    isHeadless,
    host,
    server,
    // The choice is made at each request, so the bus is asked for only when a Linux dialog is
    // wanted. In headless mode on Windows there is no taskbar and this would fall through to the
    // Linux dialogs, but DesktopDialogs answers headless requests before calling it.
    showFileDialog: async () => {
      if (taskbar) return windowsFileDialogs(taskbar);
      return platformInfo.isMacOS ? showMacFileDialog : linuxFileDialogs(await bus());
    },
  });
  const downloads = new PageDownloads({
    profileDir: () => host.profileDir,
    dialogs,
  });
  const windows = new DesktopWindows({
    host,
    server,
    screens,
    systemScheme: async () => systemColorScheme(await bus()),
    onAllClosed: () => app.reportAllClosed(),
    taskbar,
    isWayland: platformInfo.isLinux && !isHeadless && Boolean(process.env.WAYLAND_DISPLAY),
  });
  const shell = new DesktopShell({
    isHeadless,
    bus,
    windows,
    taskbar,
    // Only 'stays' lets the host start a browser. Any other state forbids it, and 'ends' quits the
    // program as well, after the ban is in place.
    onSession: (state) => {
      host.mayStart = state === 'stays';
      if (state === 'ends') app.quit();
    },
  });
  const app: DesktopApp = new DesktopApp({
    installation: options.installation,
    host,
    copy: new SingleCopy(options.userDataDir),
    // Telling the desktop runs alongside the start, which doesn't wait for it. The bus is awaited,
    // but its `ended` promise is not, since that would hold up the start for the whole session.
    // Without a bus, the optional chaining skips this step.
    startShell: async () => {
      if (!isHeadless) void tellDesktop(options, app, host.file);
      void (await bus())?.ended.then(() => app.reportSessionEnded());
      await shell.start();
      await onSystemColorScheme(await bus(), () => windows.followSystem());
    },
    closeWindows: () => {
      for (const window of windows.list()) window.destroy();
    },
  });
  return {
    app,
    windows,
    dialogs,
    shell,
    screen: screens,
    secrets: new KeyringSecrets(() => openSystemKeyring('secrets')),
    system: new DesktopSystem(host),
  };
}

/**
 * Tells the desktop the program's name and icon, and how to start it: with a desktop entry on Linux,
 * with an app on macOS. Never fails.
 */
async function tellDesktop(
  { dataHome, iconFile }: DesktopOptions,
  { executable, isPackaged }: DesktopApp,
  browser: string,
): Promise<void> {
  // Both values are needed, and an empty string counts as missing.
  if (!dataHome || !iconFile) return;
  const { file, args } = executable;
  try {
    if (platformInfo.isLinux) {
      // Linux gets the whole command, so a program run from its sources can be registered too. The
      // macOS app takes just the file without its arguments, hence the condition that the program
      // is packaged.
      keepProgramEntry({ dataHome, command: [file, ...args], iconFile, browser });
    } else if (platformInfo.isMacOS && isPackaged) {
      const folder = path.join(homedir(), 'Applications');
      await keepProgramApp({ folder, starter: file, iconFile });
    }
  } catch (error) {
    log.info('The desktop isn’t told of the program:', errorMessage(error));
  }
}

function chooseHeadless(): boolean {
  if (process.env.TARNWICK_HEADLESS === '1') return true;
  // Windows and macOS count as having a display. On Linux either variable is enough, so X11 and
  // Wayland sessions both show windows.
  if (!platformInfo.isLinux || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return false;
  const line = 'There is no display: the windows are not visible.';
  console.log(line);
  log.info(line);
  return true;
}

function debuggingPort(text: string | undefined): number | undefined {
  // An unset variable becomes NaN and an empty one 0, and both give undefined, as does "65536".
  // "9222" gives 9222.
  const port = Number(text);
  return Number.isInteger(port) && port > 0 && port < 65_536 ? port : undefined;
}

/** Undefined on Windows and macOS, and on Linux outside a desktop's session. */
async function connectBus(): Promise<DBus | undefined> {
  if (!platformInfo.isLinux) return undefined;
  try {
    // The `await` keeps a failed connection inside this `try`. Returning the bare promise would
    // pass the rejection to the caller instead of giving undefined.
    return await DBus.connect();
  } catch (error) {
    log.info('No message bus:', errorMessage(error));
    return undefined;
  }
}
