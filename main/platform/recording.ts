/*
 * Builds a whole desktop in memory out of one part for each member of `Platform`. Calls from the
 * back end mostly end in public fields, which a test reads afterwards to see what was asked for.
 * In the other direction, a test sets fields or queues dialog answers before the code asks for
 * them. It raises system events itself with `fire`, `change` and `clickTrayMenu`, though
 * `allWindowsClosed` also comes by itself once the last window is destroyed.
 */
import { Emitter } from './emitter.ts';
import type {
  AppEvent,
  AppLife,
  Dialogs,
  Display,
  GpuDevice,
  JumpListTask,
  Notice,
  Platform,
  Screens,
  SecretStore,
  Shell,
  Shortcut,
  Support,
  SystemFacts,
  Tray,
  TrayMenuItem,
  Unsubscribe,
} from './platform.ts';
import { RecordingWindows } from './recording-windows.ts';

/**
 * A desktop in memory, for tests. It records the calls that it receives. Its parts have extra
 * members that let a test act as the player or the system.
 */
export class RecordingPlatform implements Platform {
  readonly app = new RecordingApp();
  /**
   * The windows don't know the app. This callback turns the end of the last open window into the
   * app's event.
   */
  readonly windows = new RecordingWindows(() => this.app.fire('allWindowsClosed'));
  readonly dialogs = new RecordingDialogs();
  readonly shell = new RecordingShell();
  readonly secrets = new RecordingSecrets();
  readonly screen = new RecordingScreens();
  readonly system = new RecordingSystem();
}

export class RecordingApp implements AppLife {
  readonly #events = new Emitter<Record<AppEvent, () => void>>();

  quits = 0;
  relaunches = 0;
  relaunchArgs: string[] = [];
  appId: string | undefined;
  loginItem: { openAtLogin: boolean; args: string[] } = { openAtLogin: false, args: [] };
  removedLoginItems: string[] = [];
  isPackaged = false;
  executable = { file: '/opt/tarnwick/node', args: ['/opt/tarnwick/main/start.ts'] };

  /**
   * Acts as the first and only copy. The arguments and the callback for later copies are ignored,
   * so no second copy is ever reported.
   */
  async takeLock(): Promise<boolean> {
    return true;
  }

  async ready(): Promise<void> {}

  /**
   * Runs both groups of listeners in the order of a real quit, then returns: the process goes on,
   * and a test can look at the results. Two calls run the listeners twice and leave `quits` at 2.
   */
  quit(): void {
    this.quits++;
    this.#events.emit('beforeQuit');
    this.#events.emit('willQuit');
  }

  exitNow(): never {
    // Throwing keeps the promise of `never` while the test's process lives on. A `catch` between
    // the caller and the test receives this error too, and can tell it by its class.
    throw new ExitCalled();
  }

  relaunch(args: string[]): void {
    this.relaunches++;
    // Only the arguments of the last call are kept, while `relaunches` counts them all.
    this.relaunchArgs = args;
  }

  on(event: AppEvent, listener: () => void): Unsubscribe {
    return this.#events.on(event, listener);
  }

  setAppId(id: string): Support {
    this.appId = id;
    return 'done';
  }

  setLoginItem(item: { openAtLogin: boolean; args: string[] }): Support {
    this.loginItem = item;
    return 'done';
  }

  removeLoginItem(name: string): Support {
    this.removedLoginItems.push(name);
    return 'done';
  }

  getLoginItem(): ReturnType<AppLife['getLoginItem']> {
    // Gives back what `setLoginItem` stored last, or the disabled item from the start. The copy is
    // shallow: `args` is still the stored array.
    return { ...this.loginItem, startsOther: false };
  }

  /**
   * Lets a test raise an event such as `resume` directly. Firing `beforeQuit` this way doesn't
   * count in `quits`.
   */
  fire(event: AppEvent): void {
    this.#events.emit(event);
  }
}

/** Thrown in place of ending the process, so that nothing after `exitNow` runs. */
export class ExitCalled extends Error {
  override name = 'ExitCalled';
}

/**
 * Taken from the interface, so that the recorded options follow its signatures when these change.
 */
type OpenOptions = Parameters<Dialogs['open']>[0];
type SaveOptions = Parameters<Dialogs['save']>[0];
type MessageOptions = Parameters<Dialogs['message']>[0];

/** Returns the answers that a test has queued. Without any, each dialog counts as cancelled. */
export class RecordingDialogs implements Dialogs {
  readonly opened: OpenOptions[] = [];
  readonly saved: SaveOptions[] = [];
  readonly messages: MessageOptions[] = [];
  /**
   * The answers are used up from the front, one for each dialog, so a test queues them in the
   * order in which the dialogs will open.
   */
  readonly openAnswers: string[][] = [];
  readonly saveAnswers: string[] = [];
  readonly messageAnswers: number[] = [];

  async open(options: OpenOptions): Promise<string[]> {
    this.opened.push(options);
    return this.openAnswers.shift() ?? [];
  }

  async save(options: SaveOptions): Promise<string | undefined> {
    this.saved.push(options);
    // An empty queue gives undefined, which is also the answer for a cancelled dialog.
    return this.saveAnswers.shift();
  }

  async message(options: MessageOptions): Promise<number> {
    this.messages.push(options);
    // The last button stands for cancelling: with three buttons and no queued answer the result is
    // 2. `??` matters here, since a queued 0 means the first button and must not fall through to
    // the default.
    return this.messageAnswers.shift() ?? options.buttons.length - 1;
  }
}

export class RecordingShell implements Shell {
  /** Whether this desktop can show tray icons. */
  hasTray = true;
  tray: Parameters<Shell['createTray']>[0] | undefined;
  canNotify = true;
  readonly notices: Notice[] = [];
  jumpList: { category: string; tasks: JumpListTask[] } | undefined;
  readonly shortcuts: Shortcut[] = [];
  appMenu: Parameters<Shell['setAppMenu']>[0];
  readonly openedLinks: string[] = [];
  readonly openedPaths: string[] = [];
  readonly shownItems: string[] = [];
  /**
   * Text and picture share this one slot, so the later write replaces the earlier one, whichever
   * kind it was.
   */
  clipboard: string | Uint8Array | undefined;

  async createTray(options: Parameters<Shell['createTray']>[0]): Promise<Tray> {
    // A desktop without tray icons keeps no options, and the caller learns of it from `isShown`.
    // `clickTrayMenu` then has no menu to search and throws.
    if (this.hasTray) this.tray = options;
    return { isShown: this.hasTray };
  }

  notify(notice: Notice): void {
    this.notices.push(notice);
  }

  async setJumpList(category: string, tasks: JumpListTask[]): Promise<Support> {
    // A new list replaces the old one, whereas shortcuts and notices pile up.
    this.jumpList = { category, tasks };
    return 'done';
  }

  async writeShortcut(shortcut: Shortcut): Promise<Support> {
    this.shortcuts.push(shortcut);
    return 'done';
  }

  setAppMenu(menus: Parameters<Shell['setAppMenu']>[0]): Support {
    this.appMenu = menus;
    return 'done';
  }

  async openExternal(url: string): Promise<void> {
    this.openedLinks.push(url);
  }

  async openPath(path: string): Promise<void> {
    this.openedPaths.push(path);
  }

  async showItemInFolder(path: string): Promise<void> {
    this.shownItems.push(path);
  }

  async writeClipboardText(text: string): Promise<void> {
    this.clipboard = text;
  }

  async writeClipboardImage(png: Uint8Array): Promise<void> {
    this.clipboard = png;
  }

  clickTrayMenu(label: string): void {
    // Separators are plain strings without a label or action, so the search has to skip them. If
    // two entries share a label, the first one runs.
    const item = this.tray?.menu.find(
      (each): each is Exclude<TrayMenuItem, 'separator'> =>
        each !== 'separator' && each.label === label,
    );
    if (!item) throw new Error(`The tray has no entry "${label}"`);
    item.run();
  }
}

/** Doesn't really encrypt, but `decrypt` fails for anything that `encrypt` didn't write. */
export class RecordingSecrets implements SecretStore {
  static readonly #mark = 'sealed:';

  isAvailable = true;

  async unlock(): Promise<void> {}

  encrypt(text: string): Buffer {
    if (!this.isAvailable) throw new Error('Secure storage is not available');
    // "abc" becomes "sealed:YWJj". The mark is what `decrypt` looks for, and base64 makes the
    // stored bytes differ from the text.
    return Buffer.from(RecordingSecrets.#mark + Buffer.from(text).toString('base64'));
  }

  decrypt(encrypted: Uint8Array): string {
    const text = Buffer.from(encrypted).toString();
    // Unavailable storage and a missing mark end in the same error, so a test can provoke the
    // failure in either way.
    if (!this.isAvailable || !text.startsWith(RecordingSecrets.#mark)) {
      throw new Error('This text was encrypted elsewhere or is damaged');
    }
    return Buffer.from(text.slice(RecordingSecrets.#mark.length), 'base64').toString();
  }
}

export class RecordingScreens implements Screens {
  readonly #events = new Emitter<{ change: () => void }>();
  /**
   * One full HD display whose work area is 40 pixels shorter at the bottom, as if a panel lay
   * there.
   */
  #displays: Display[] = [
    {
      bounds: { x: 0, y: 0, width: 1920, height: 1080 },
      workArea: { x: 0, y: 0, width: 1920, height: 1040 },
      isPrimary: true,
    },
  ];

  list(): Display[] {
    return this.#displays;
  }

  onChange(listener: () => void): Unsubscribe {
    return this.#events.on('change', listener);
  }

  /** Acts as if displays were plugged in or removed. */
  change(displays: Display[]): void {
    // Replaced before the event, so that listeners who call `list` get the new displays.
    this.#displays = displays;
    this.#events.emit('change');
  }
}

export class RecordingSystem implements SystemFacts {
  locale = 'en-US';
  /**
   * A test sets this to undefined to make `readableName` fail, as on a system that doesn't tell
   * its name.
   */
  name: string | undefined = 'Debian GNU/Linux 12';
  gpus: GpuDevice[] = [];
  features: Record<string, string> = { gpu_compositing: 'enabled', webgl: 'enabled' };
  desktop = '/home/player/Desktop';

  async readableName(): Promise<string> {
    // In an async method this rejects the promise; the caller sees no error before it awaits.
    if (!this.name) throw new Error('The name of the system is not known');
    return this.name;
  }

  async gpuDevices(): Promise<GpuDevice[]> {
    return this.gpus;
  }

  async gpuFeatures(): Promise<Record<string, string>> {
    return this.features;
  }

  async desktopFolder(): Promise<string> {
    return this.desktop;
  }

  async componentVersions(): Promise<string[]> {
    return ['Browser 1.0'];
  }
}
