/*
 * Connects the program to the desktop around it: notices, tray, taskbar, links, files and
 * clipboard. Each method picks the way that fits the system, and several answer `not-supported` or
 * return an empty tray where there is none. Notices depend on an earlier step: `start` or
 * `createTray` stores a function in `#showNotice`, which `canNotify` and `notify` then use. The
 * clipboard goes through a page of an open window instead.
 */
import { errorMessage } from '../base/errors.ts';
import { createLogger } from '../base/log.ts';
import { platformInfo } from '../base/platform-info.ts';
import { notifyOnMac } from './darwin/script.ts';
import type { DBus } from './linux/dbus.ts';
import { LinuxNotifier } from './linux/notifications.ts';
import { createLinuxTray } from './linux/tray.ts';
import { openAddress, openPath, showInFolder } from './opener.ts';
import type { JumpListTask, Notice, Shell, Shortcut, Support, Tray } from './platform.ts';
import type { SessionState } from './win32/tray-thread.ts';
import type { TaskbarButtons } from './win32/taskbar-buttons.ts';
import { tryLoad } from './win32/try-load.ts';
import type { DesktopWindows } from './windows.ts';

const log = createLogger('Desktop/Shell');

const NO_TRAY: Tray = { isShown: false };

type ShowNotice = (notice: Notice) => Promise<void> | void;

export class DesktopShell implements Shell {
  readonly #isHeadless: boolean;
  readonly #bus: () => Promise<DBus | undefined>;
  readonly #windows: DesktopWindows;
  readonly #taskbar: TaskbarButtons | undefined;
  readonly #onSession: (state: SessionState) => void;
  /**
   * Undefined until a way to show notices is found, so `canNotify` can turn true later, for
   * example once the tray is shown.
   */
  #showNotice: ShowNotice | undefined;

  constructor(options: {
    isHeadless: boolean;
    bus: () => Promise<DBus | undefined>;
    windows: DesktopWindows;
    taskbar: TaskbarButtons | undefined;
    onSession: (state: SessionState) => void;
  }) {
    this.#isHeadless = options.isHeadless;
    this.#bus = options.bus;
    this.#windows = options.windows;
    this.#taskbar = options.taskbar;
    this.#onSession = options.onSession;
  }

  /** Finds out how this desktop shows notices. On Windows, `createTray` does that. */
  async start(): Promise<void> {
    // Without a desktop neither the bus nor a notifier is touched, and `canNotify` stays false.
    if (this.#isHeadless) return;
    if (platformInfo.isMacOS) this.#showNotice = notifyOnMac;
    const bus = await this.#bus();
    if (!bus) return;
    try {
      const notifier = await LinuxNotifier.start(bus);
      this.#showNotice = (notice) => notifier.show(notice);
    } catch (error) {
      // A failed start of the notifier isn't fatal: `#showNotice` keeps its value and the program
      // goes on.
      log.info('This desktop shows no notices:', errorMessage(error));
    }
  }

  async createTray(options: Parameters<Shell['createTray']>[0]): Promise<Tray> {
    if (this.#isHeadless) return NO_TRAY;
    if (platformInfo.isWindows) {
      // `tray.ts` can only be loaded on Windows.
      const windows = await tryLoad(import('./win32/tray.ts'));
      // A tray module that can't be loaded costs the tray, not the start.
      if (!windows) return NO_TRAY;
      await this.#taskbar?.identifyProcess(options.iconFile);
      const tray = await windows.WindowsTray.show({ ...options, onSession: this.#onSession });
      // Notices on Windows hang on the tray's icon, so without a shown icon there is no way to
      // show them.
      if (tray.isShown) this.#showNotice = (notice) => tray.notify(notice);
      return tray;
    }
    const bus = await this.#bus();
    return bus ? createLinuxTray(bus, options) : NO_TRAY;
  }

  get canNotify(): boolean {
    return this.#showNotice !== undefined;
  }

  notify(notice: Notice): void {
    // `Promise.resolve` covers both kinds of `ShowNotice`, and also the case that none is set,
    // where nothing happens. Callers don't wait, so a rejection ends in the log.
    Promise.resolve(this.#showNotice?.(notice)).catch((error: unknown) =>
      log.warn(`The notice "${notice.title}" could not be shown:`, error),
    );
  }

  async setJumpList(category: string, tasks: JumpListTask[]): Promise<Support> {
    if (!this.#taskbar) return 'not-supported';
    await this.#taskbar.setJumpList(category, tasks);
    return 'done';
  }

  async writeShortcut(shortcut: Shortcut): Promise<Support> {
    if (!platformInfo.isWindows) return 'not-supported';
    // Loaded only here, after the check for Windows, so that other systems never load the module.
    (await import('./win32/shortcut.ts')).writeWindowsShortcut(shortcut);
    return 'done';
  }

  /** The menu bar belongs to the browser. */
  setAppMenu(): Support {
    return 'not-supported';
  }

  async openExternal(url: string): Promise<void> {
    if (!/^https?:\/\//i.test(url)) throw new Error('Only web addresses are opened');
    await openAddress(url);
  }

  openPath(path: string): Promise<void> {
    return openPath(path);
  }

  async showItemInFolder(path: string): Promise<void> {
    await showInFolder(path, await this.#bus());
  }

  writeClipboardText(text: string): Promise<void> {
    // The text becomes part of a script, so it is written as a string literal: quotes, backslashes
    // and line breaks are escaped and can't end it early.
    return this.#runInPage(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
  }

  writeClipboardImage(png: Uint8Array): Promise<void> {
    // A script is text and can't carry raw bytes. In the page, `atob` gives one character per
    // byte, and `charCodeAt` turns each back into its number.
    const base64 = JSON.stringify(Buffer.from(png).toString('base64'));
    return this.#runInPage(`
      navigator.clipboard.write([
        new ClipboardItem({
          'image/png': new Blob([Uint8Array.from(atob(${base64}), (byte) => byte.charCodeAt(0))], {
            type: 'image/png',
          }),
        }),
      ])`);
  }

  /** Runs a script in a page, where the browser gives access to the clipboard on every system. */
  async #runInPage(expression: string): Promise<void> {
    const windows = this.#windows.list().filter((window) => window.isVisible);
    // Browsers may refuse the clipboard to a page without focus, so the focused window comes first
    // and any other visible one is only the fallback.
    const window = windows.find((each) => each.isFocused) ?? windows[0];
    // Without a visible window the returned promise rejects, so callers learn that nothing was
    // copied.
    if (!window) throw new Error('The clipboard needs an open window');
    await window.run(expression);
  }
}
