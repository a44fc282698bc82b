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
 * Hears the arguments of a later copy, which waits for the answer. If the program quits meanwhile, the
 * later copy starts in its place.
 */
export type OnSecondCopy = (args: string[]) => unknown;

export interface AppLife {
  /**
   * One copy per user. When another copy holds the lock, that copy receives `args` and this
   * returns false; one that is about to end is waited for. Otherwise the arguments of later copies
   * reach `onSecondCopy`.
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
  /** Whether the system opens the program at login, and with which arguments. */
  setLoginItem(item: { openAtLogin: boolean; args: string[] }): Support;
  /** Removes an item that an older version made under another name. */
  removeLoginItem(name: string): Support;
  /** `startsOther`: it starts another file, such as this program where it lay before it was moved. */
  getLoginItem(): { openAtLogin: boolean; args: string[]; startsOther: boolean };
  /** Runs from a packaged build, not from a source tree. */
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
  /** Both absent: the system chooses. */
  x?: number;
  y?: number;
  /** On a smaller screen the minimum gives way. */
  minWidth: number;
  minHeight: number;
  /** As "#18181b": what shows until the page has drawn its own. */
  backgroundColor: string;
}

export interface WindowEvents {
  /** Comes once, after `show`: the page has painted, or has loaded if the window is minimised. */
  ready: () => void;
  /** The user asks to close the window. It closes unless a listener calls `prevent`. */
  closeRequested: (event: { prevent(): void }) => void;
  closed: () => void;
  /** It was hidden before. */
  shown: () => void;
  /** Its page is gone, with all that it was about to do. The next one begins anew. */
  pageLost: () => void;
  resized: () => void;
  moved: () => void;
  focused: () => void;
  blurred: () => void;
}

export interface PlatformWindow {
  readonly id: number;
  /**
   * Windows are made hidden. Without `focus` a window that is shown already stays where it is;
   * whether a new one takes the focus is up to the system.
   */
  show(options?: { focus: boolean }): void;
  hide(): void;
  /**
   * Runs this page where nobody sees it, while the window is hidden and not awake. What it posts is heard
   * like the posts of the window's own page. Undefined ends it. To be called again and again, since the
   * page also ends when any window is shown, or when it crashes.
   */
  runUnseen(page: string | undefined): void;
  focus(): void;
  /** Asks to close, as the user's close button does. */
  close(): void;
  /** Closes whatever the listeners say. */
  destroy(): void;
  minimize(): void;
  maximize(): void;
  /** Back from minimised or maximised. */
  restore(): void;
  /** The bounds on screen; those of the normal state are kept by whoever needs them. */
  getBounds(): Bounds;
  setBounds(bounds: Bounds): void;
  readonly isVisible: boolean;
  /** Its own page runs: while it is visible, and while hidden where the system can hide windows. */
  readonly isAwake: boolean;
  readonly isMinimized: boolean;
  readonly isMaximized: boolean;
  readonly isFocused: boolean;
  readonly isDestroyed: boolean;
  /** 0 to 1; -1 removes it. */
  setProgress(fraction: number): Support;
  /** Hands a text to the page's bridge; lost when the page isn't there. Order is kept. */
  post(text: string): void;
  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): Unsubscribe;
}

/** A browser breaks off its connection with the program when it is sent much more at once. */
export const MAX_RESPONSE_BYTES = 50_000_000;

/** An answer to a request of a page for an address. */
export interface SchemeResponse {
  status: number;
  headers?: Record<string, string>;
  body: Uint8Array | string;
}

export interface Windows {
  create(options: WindowOptions): PlatformWindow;
  /** All that were not closed. */
  list(): PlatformWindow[];
  onCreated(listener: (window: PlatformWindow) => void): Unsubscribe;
  /** Texts that pages post, in their order. */
  onPost(listener: (window: PlatformWindow, text: string) => void): void;
  /** Answers a page that waits, blocked, for it. */
  onPostSync(listener: (window: PlatformWindow, text: string) => string): void;
  /**
   * Answers the addresses of a custom scheme ("quenfall-icon"), in pages and in their fetch
   * requests. The handler gets the address as written.
   */
  handleScheme(scheme: string, handler: (url: string) => Promise<SchemeResponse>): void;
  setThemeSource(source: 'system' | 'light' | 'dark'): void;
  /** Switches off drawing by the graphics card; only before `ready`. */
  disableHardwareAcceleration(): void;
  /** DNS over HTTPS for what the pages load, with the system's resolver as a fallback; only before the first window. */
  setSecureDns(resolvers: string[]): void;
  /** Empties what the pages' network cache holds. */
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
  /** A picture: a file or a data address. */
  icon?: string;
  onClick?: () => void;
}

export interface Tray {
  /** Whether a click can reach the icon now: a desktop's panel may come later, or go. */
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
  /** An empty list clears it. Fails when the system refuses it. */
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
  /** Waits until the user has opened a locked keyring. Later calls, which can't wait, don't need to ask. */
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
  /** A display was removed or its measures changed. */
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
  /** The platform's words for features such as "gpu_compositing" and "webgl". */
  gpuFeatures(): Promise<Record<string, string>>;
  desktopFolder(): Promise<string>;
  /** The versions of what draws the windows, as "name version" lines of the log. */
  componentVersions(): Promise<string[]>;
}
