/**
 * What the program needs of a desktop. Everything else in the back end reaches windows, tray, dialogs and
 * the rest through this, so that it runs on any desktop, and in a test without one.
 */
export interface Platform {
  readonly app: AppLife;
  readonly windows: Windows;
  readonly dialogs: Dialogs;
  readonly shell: Shell;
  readonly secrets: SecretStore;
  readonly screen: Screens;
  readonly system: SystemFacts;
}

export type Unsubscribe = () => void;

/** "not-supported": this system or implementation can't do it, and the caller goes on without it. */
export type Support = 'done' | 'not-supported';

/**
 * `resume`: the machine woke from sleep. `sessionEnded`: the user has logged out, and the program goes
 * on (Linux).
 */
export type AppEvent = 'beforeQuit' | 'willQuit' | 'allWindowsClosed' | 'resume' | 'sessionEnded';

/**
 * Receives the arguments of a later copy, which waits until this function is done. If the program
 * quits meanwhile, the later copy starts in its place. `isOnOtherDisplay`: the later copy was started
 * in another session of the desktop (Linux).
 */
export type OnSecondCopy = (args: string[], from?: { isOnOtherDisplay: boolean }) => unknown;

export interface AppLife {
  /**
   * Only one copy runs per user. Returns false if another copy runs and has received `args`. A copy
   * that is about to end is waited for. If this returns true, `onSecondCopy` receives the arguments
   * of later copies.
   */
  takeLock(args: string[], onSecondCopy: OnSecondCopy): Promise<boolean>;
  /**
   * Starts what windows need. Fails with a `StartError` that names what is missing. `showsWindow` says
   * that a window is certain to be shown: it then opens at once, empty, while the program still loads.
   */
  ready(options?: { showsWindow: boolean }): Promise<void>;
  /**
   * Runs the `beforeQuit` listeners, closes every window, runs the `willQuit` listeners and ends
   * the process with code 0.
   */
  quit(): void;
  /** Ends the process at once with code 0, without `beforeQuit` and `willQuit`. */
  exitNow(): never;
  /** Starts the program again, with these arguments, once this process has ended. */
  relaunch(args: string[]): void;
  on(event: AppEvent, listener: () => void): Unsubscribe;
  setAppId(id: string): Support;
  setLoginItem(item: { openAtLogin: boolean; args: string[] }): Support;
  /** Removes an item that an older version made under another name. */
  removeLoginItem(name: string): Support;
  /** `startsOther`: the item starts another file, such as this program at its old path. */
  getLoginItem(): { openAtLogin: boolean; args: string[]; startsOther: boolean };
  readonly isPackaged: boolean;
  /** The command that starts this program: a file and its fixed first arguments. */
  readonly executable: { file: string; args: string[] };
}

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface WindowOptions {
  /** A page of the program, such as "main.html". */
  page: string;
  query?: Record<string, string>;
  width: number;
  height: number;
  /** Without `x` and `y`, the system chooses the position. */
  x?: number;
  y?: number;
  /** On a screen smaller than this, the window may be smaller too. */
  minWidth: number;
  minHeight: number;
  /** The colour that shows until the page has drawn its own background, such as "#18181b". */
  backgroundColor: string;
}

export interface WindowEvents {
  /** Comes once, after `show`: the page has painted, or has loaded if the window is minimised. */
  ready: () => void;
  /** The user asks to close the window. It closes unless a listener calls `prevent`. */
  closeRequested: (event: { prevent(): void }) => void;
  closed: () => void;
  /** Comes only if the window was hidden before. */
  shown: () => void;
  /** The window's page was closed or has crashed, and its unfinished work is lost. */
  pageLost: () => void;
  resized: () => void;
  moved: () => void;
  focused: () => void;
  blurred: () => void;
}

export interface PlatformWindow {
  readonly id: number;
  /**
   * Shows the window, which is hidden at first. With `focus: false`, a visible window doesn't come
   * to the front. A hidden one may get the focus all the same: the system decides that.
   */
  show(options?: { focus: boolean }): void;
  hide(): void;
  /**
   * Runs this page invisibly while the window is hidden and its own page is closed. The posts of
   * both pages reach the same listeners. Undefined closes the invisible page. That page also ends
   * when it crashes or when any window is shown: callers repeat the call to start it again.
   */
  runUnseen(page: string | undefined): void;
  focus(): void;
  /** Asks to close, as the user's close button does. */
  close(): void;
  /** Closes the window without a `closeRequested` event. */
  destroy(): void;
  minimize(): void;
  maximize(): void;
  /** Back from minimised or maximised. */
  restore(): void;
  /** Returns the bounds on screen, which aren't the normal ones while the window is maximised. */
  getBounds(): Bounds;
  setBounds(bounds: Bounds): void;
  readonly isVisible: boolean;
  /** Whether the window's page runs. Only on Windows can it run while the window is hidden. */
  readonly isAwake: boolean;
  readonly isMinimized: boolean;
  readonly isMaximized: boolean;
  readonly isFocused: boolean;
  readonly isDestroyed: boolean;
  /** Shows progress in the taskbar, from 0 to 1; -1 removes it. */
  setProgress(fraction: number): Support;
  /** Sends a text to the page. Texts arrive in order. They are lost if no page is loaded. */
  post(text: string): void;
  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): Unsubscribe;
}

/** If a response is much larger, the browser breaks off its connection with the program. */
export const MAX_RESPONSE_BYTES = 50_000_000;

/** The answer to any request of a page, not only for addresses of custom schemes. */
export interface SchemeResponse {
  status: number;
  headers?: Record<string, string>;
  body: Uint8Array | string;
}

export interface Windows {
  create(options: WindowOptions): PlatformWindow;
  /** Returns all windows that weren't closed, hidden ones too. */
  list(): PlatformWindow[];
  onCreated(listener: (window: PlatformWindow) => void): Unsubscribe;
  /** Texts that pages post, in their order. */
  onPost(listener: (window: PlatformWindow, text: string) => void): void;
  /** Answers texts that pages post synchronously: a page is blocked until the answer comes. */
  onPostSync(listener: (window: PlatformWindow, text: string) => string): void;
  /**
   * Lets the handler answer the pages' requests for addresses of a custom scheme, such as
   * "quenfall-icon". It receives the whole address: "quenfall-icon://icons/a.png".
   */
  handleScheme(scheme: string, handler: (url: string) => Promise<SchemeResponse>): void;
  setThemeSource(source: 'system' | 'light' | 'dark'): void;
  /** Switches off drawing by the graphics card; only before `ready`. */
  disableHardwareAcceleration(): void;
  /**
   * Lets pages use DNS over HTTPS. If that fails, they use the system's resolver. Must be called
   * before the first window opens.
   */
  setSecureDns(resolvers: string[]): void;
  /** Empties the pages' network cache. */
  clearCache(): Promise<void>;
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface Dialogs {
  /** Returns the chosen paths; none when the user cancelled. */
  open(
    options: {
      title: string;
      defaultPath?: string;
      filters?: FileFilter[];
      select: 'files' | 'folder';
      multiple?: boolean;
    },
    parent?: PlatformWindow,
  ): Promise<string[]>;
  save(
    options: { title: string; defaultPath?: string; filters?: FileFilter[] },
    parent?: PlatformWindow,
  ): Promise<string | undefined>;
  /** Returns the index of the pressed button. */
  message(
    options: {
      type: 'info' | 'warning' | 'error';
      title: string;
      message: string;
      detail?: string;
      buttons: string[];
    },
    parent?: PlatformWindow,
  ): Promise<number>;
}

export type TrayMenuItem = { label: string; run: () => void } | 'separator';

export interface JumpListTask {
  title: string;
  description: string;
  args: string[];
  iconFile?: string;
}

/** A file that starts the program (Windows). */
export interface Shortcut {
  file: string;
  target: string;
  args: string[];
  iconFile: string;
  description: string;
  /** Puts the program's windows together with the shortcut in the taskbar. */
  appId: string;
}

export interface Notice {
  title: string;
  body: string;
  silent: boolean;
  /** The path of a picture, which only Linux shows. */
  icon?: string;
  onClick?: () => void;
}

export interface Tray {
  /** Whether the icon is shown now. This changes when the desktop's panel starts or ends. */
  readonly isShown: boolean;
}

export interface Shell {
  createTray(options: {
    iconFile: string;
    tooltip: string;
    menu: TrayMenuItem[];
    onClick: () => void;
  }): Promise<Tray>;
  readonly canNotify: boolean;
  notify(notice: Notice): void;
  /** An empty list of tasks clears the jump list. Fails when the system refuses the change. */
  setJumpList(category: string, tasks: JumpListTask[]): Promise<Support>;
  /** Fails when the system refuses it. */
  writeShortcut(shortcut: Shortcut): Promise<Support>;
  /** A menu bar (macOS). Standard entries are named by their role. */
  setAppMenu(
    menus: { label: string; items: ({ role: string } | TrayMenuItem)[] }[] | undefined,
  ): Support;
  /** Opens a web address in the player's browser. Fails when it can't. */
  openExternal(url: string): Promise<void>;
  /** Opens a folder or file with the program that the system has for it. Fails when it can't. */
  openPath(path: string): Promise<void>;
  showItemInFolder(path: string): Promise<void>;
  writeClipboardText(text: string): Promise<void>;
  writeClipboardImage(png: Uint8Array): Promise<void>;
}

/** Strings encrypted for this user on this machine. */
export interface SecretStore {
  /** Waits until the user has opened a locked keyring, since `encrypt` and `decrypt` can't wait. */
  unlock(): Promise<void>;
  readonly isAvailable: boolean;
  encrypt(text: string): Buffer;
  /** Fails when the text was encrypted elsewhere or is damaged. */
  decrypt(encrypted: Uint8Array): string;
}

export interface Display {
  bounds: Bounds;
  /** Without panels and docks. */
  workArea: Bounds;
  isPrimary: boolean;
}

export interface Screens {
  list(): Display[];
  onChange(listener: () => void): Unsubscribe;
}

export interface GpuDevice {
  vendorId: number;
  deviceId: number;
  vendor: string;
  /** Empty when the system doesn't tell. */
  name: string;
  /** Empty when the system doesn't tell. */
  driverVersion: string;
  active: boolean;
}

export interface SystemFacts {
  readonly locale: string;
  /** "Debian GNU/Linux 12", "Windows 11 ..."; fails when the system doesn't tell. */
  readableName(): Promise<string>;
  gpuDevices(): Promise<GpuDevice[]>;
  /** Returns the state of features such as "gpu_compositing" and "webgl", for example "enabled". */
  gpuFeatures(): Promise<Record<string, string>>;
  desktopFolder(): Promise<string>;
  /** Returns lines for the log that name the browser that draws the windows, and its version. */
  componentVersions(): Promise<string[]>;
}
