import type { Worker } from 'node:worker_threads';
import { createLogger } from '../../base/log.ts';
import { startThread } from '../../base/own-programs.ts';
import type { Notice, Shell, Tray } from '../platform.ts';
import { notifyIcon, postMessage } from './notify-icon.ts';
import {
  WAKE,
  type SessionState,
  type TrayEvent,
  type TrayNotice,
  type TrayThreadOptions,
} from './tray-thread.ts';

const log = createLogger('Windows/Tray');

const QUIT = 0x12;

/** The most characters that Windows takes for a notice's title and text. */
const MAX_TITLE = 63;
const MAX_BODY = 255;

type TrayOptions = Parameters<Shell['createTray']>[0] & {
  /** Called at a shutdown or logout, which Windows reports to the icon's window. */
  onSession: (state: SessionState) => void;
};

/** The icon beside the clock. Windows ties notices to it, so they come from here too. */
export class WindowsTray implements Tray {
  readonly #options: TrayOptions;
  readonly #thread: Worker;
  #window: bigint | undefined;
  #onNoticeClick: (() => void) | undefined;
  #isShown = false;

  /** Resolves even if the icon can't be shown: `isShown` is then false. */
  static async show(options: TrayOptions): Promise<WindowsTray> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const tray = new WindowsTray(options, resolve);
    await promise;
    return tray;
  }

  private constructor(options: TrayOptions, onDecided: () => void) {
    this.#options = options;
    const { iconFile, tooltip, menu } = options;
    const labels = menu.map((item) => (item === 'separator' ? undefined : item.label));
    const workerData: TrayThreadOptions = { iconFile, tooltip, labels };
    this.#thread = startThread('tray-thread', workerData);
    this.#thread.unref();
    this.#thread.on('message', (event: TrayEvent) => {
      this.#hear(event);
      if (event.type === 'ready') onDecided();
    });
    this.#thread.on('error', (error) => log.warn('The tray has failed:', error));
    this.#thread.on('exit', () => {
      this.#isShown = false;
      this.#window = undefined;
      onDecided();
    });
    process.once('exit', () => this.#remove());
  }

  get isShown(): boolean {
    return this.#isShown;
  }

  notify({ title, body, silent, onClick }: Notice): void {
    if (this.#window === undefined) return;
    this.#onNoticeClick = onClick;
    const notice: TrayNotice = {
      title: title.slice(0, MAX_TITLE),
      body: body.slice(0, MAX_BODY),
      silent,
    };
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a thread has none
    this.#thread.postMessage(notice);
    postMessage(this.#window, WAKE, 0, 0);
  }

  #hear(event: TrayEvent): void {
    switch (event.type) {
      case 'ready':
        this.#isShown = event.isShown;
        this.#window = event.window;
        break;
      case 'click':
        this.#options.onClick();
        break;
      case 'session':
        log.info(`The session of Windows ${event.state === 'asked' ? 'may end' : event.state}`);
        this.#options.onSession(event.state);
        break;
      case 'notice':
        this.#onNoticeClick?.();
        break;
      case 'menu': {
        const item = this.#options.menu[event.index];
        if (item && item !== 'separator') item.run();
      }
    }
  }

  /**
   * Removes the icon, which would outlive the program, and ends its thread. Node.js waits for that
   * thread, which sleeps inside Windows until it gets a message.
   */
  #remove(): void {
    if (this.#window === undefined) return;
    notifyIcon('remove', { window: this.#window });
    postMessage(this.#window, QUIT, 0, 0);
  }
}
