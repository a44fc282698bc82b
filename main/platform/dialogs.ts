/*
 * Shows file dialogs through a function supplied by the platform, and message boxes as small
 * browser pages of its own. Requests to open or save become a FileDialogRequest and take one
 * shared path, which answers with an empty list when headless and calls a fallback when the dialog
 * fails. The fallbacks report through the message box, so a failed file dialog still reaches the
 * user. A message box is served at a temporary address, and its answer comes back as a number at
 * the end of the page's address.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { isFresh } from '../../bridge/is-fresh.ts';
import { PAGE_ORIGIN } from '../../bridge/scheme-address.ts';
import { errorMessage } from '../base/errors.ts';
import { findFreeName } from '../base/files/free-name.ts';
import { createLogger } from '../base/log.ts';
import type { BrowserHost } from './browser/host.ts';
import { Page } from './browser/page.ts';
import {
  splitDefaultPath,
  typeOfName,
  type FileDialogRequest,
  type ShowFileDialog,
} from './file-dialogs.ts';
import { MESSAGE_SCRIPT, messagePage } from './message-page.ts';
import type { PageServer } from './page-server.ts';
import type { Dialogs, PlatformWindow } from './platform.ts';

const log = createLogger('Dialogs');

const MESSAGE_SIZE = { width: 460, height: 220 };
/** A second request within this time comes from a double click, so it opens no dialog. */
const DOUBLE_CLICK_MS = 500;

export class DesktopDialogs implements Dialogs {
  readonly #isHeadless: boolean;
  readonly #showFileDialog: () => Promise<ShowFileDialog>;
  readonly #host: BrowserHost;
  readonly #server: PageServer;
  /**
   * Time of the last open() that was let through. A refused request doesn't move it, so a run of
   * quick clicks can't keep the dialog shut for longer than the limit. save() neither reads nor
   * sets it.
   */
  #openedAt = 0;

  constructor(options: {
    isHeadless: boolean;
    showFileDialog: () => Promise<ShowFileDialog>;
    host: BrowserHost;
    server: PageServer;
  }) {
    this.#isHeadless = options.isHeadless;
    this.#showFileDialog = options.showFileDialog;
    this.#host = options.host;
    this.#server = options.server;
  }

  async open(options: Parameters<Dialogs['open']>[0]): Promise<string[]> {
    if (isFresh(this.#openedAt, DOUBLE_CLICK_MS)) return [];
    this.#openedAt = Date.now();
    const { title, defaultPath } = options;
    const request: FileDialogRequest = {
      kind: options.select,
      title,
      filters: options.filters ?? [],
      multiple: options.multiple ?? false,
      ...splitDefaultPath(defaultPath),
    };
    return this.#askForFiles(request, (error) => {
      // The message isn't awaited: the caller gets its empty list at once, while the box may still
      // be open.
      this.#tell(title, 'No dialog for files can be shown on this system.', errorMessage(error));
      return [];
    });
  }

  /** Where no dialog can be shown, the file goes to the proposed place, and the user is told. */
  async save(options: Parameters<Dialogs['save']>[0]): Promise<string | undefined> {
    const { title, defaultPath } = options;
    const proposed = splitDefaultPath(defaultPath);
    const request: FileDialogRequest = {
      kind: 'save',
      title,
      filters: options.filters ?? typeOfName(proposed.name),
      multiple: false,
      ...proposed,
    };
    // An empty list means cancelled, and destructuring turns it into undefined. The fallback runs
    // inside the catch of #askForFiles, so an error from creating the proposed folder reaches the
    // caller of save().
    const [chosen] = await this.#askForFiles(request, () => {
      const place = proposedPlace(request);
      const message = 'No dialog for files can be shown on this system. The file is saved as:';
      this.#tell(title, message, place);
      return [place];
    });
    return chosen;
  }

  /** Closing the box presses the last button. */
  async message(
    options: Parameters<Dialogs['message']>[0],
    parent?: PlatformWindow,
  ): Promise<number> {
    // In headless mode and when the box is closed, this index is the answer, so callers should put
    // the harmless choice last. With two buttons it is 1.
    const last = options.buttons.length - 1;
    if (this.#isHeadless) {
      log.info(`Nobody can see the message "${options.message}"`);
      return last;
    }
    const address = `/@message/${randomUUID()}.html`;
    // The page must be registered before Page.open is given its address, or the server would have
    // nothing to deliver there.
    this.#server.addPage(address, messagePage(options));
    // Only the first answer counts. If closing the page below reports it as gone, that later
    // resolve has no effect.
    const answered = Promise.withResolvers<number>();
    const page = await Page.open(
      this.#host,
      {
        address: PAGE_ORIGIN + address,
        place: { bounds: { ...MESSAGE_SIZE, ...centreOf(parent) }, isMaximized: false },
        colorScheme: 'dark',
        backgroundColor: '#18181b',
        server: this.#server,
      },
      {
        onAddress: (address) => {
          // An address ending in "#0" yields the string "0", which is truthy, so the first button
          // is recognised. An address without digits after a final "#" leaves the box waiting.
          const button = /#(\d+)$/.exec(address)?.[1];
          if (button) answered.resolve(Number(button));
        },
        onGone: () => answered.resolve(last),
        onReport: ({ type }) => {
          if (type === 'painted') page.tell('Runtime.evaluate', { expression: MESSAGE_SCRIPT });
        },
        onPost: () => undefined,
        onPostSync: () => '',
      },
    );
    const button = await answered.promise;
    this.#server.removePage(address);
    page.close();
    return button;
  }

  #tell(title: string, message: string, detail: string): void {
    this.message({ type: 'info', title, message, detail, buttons: ['OK'] }).catch(
      (error: unknown) => log.warn(`Nobody was told: ${message} ${detail}`, error),
    );
  }

  async #askForFiles(
    request: FileDialogRequest,
    answerUnasked: (error: unknown) => string[],
  ): Promise<string[]> {
    if (this.#isHeadless) {
      log.info(`Nobody can see the dialog "${request.title}": it counts as cancelled`);
      return [];
    }
    try {
      const show = await this.#showFileDialog();
      // Awaited here so that a dialog failing after it was requested also leads to the fallback.
      return await show(request);
    } catch (error) {
      log.error(`The dialog "${request.title}" can't be shown:`, error);
      return answerUnasked(error);
    }
  }
}

/** Returns a free path for the file, or a taken one if hundreds of numbered copies exist. */
function proposedPlace({ folder, name = 'File' }: FileDialogRequest): string {
  const target = folder ?? path.join(homedir(), 'Downloads');
  // The folder has to exist before a free name is sought and before the caller writes the file. An
  // existing folder is no error with `recursive`.
  mkdirSync(target, { recursive: true });
  const { name: stem, ext } = path.parse(name);
  // For "log.txt" the stem is "log" and the extension ".txt", so copy 2 is called "log (2).txt".
  return path.join(target, findFreeName(target, name, (copy) => `${stem} (${copy})${ext}`) ?? name);
}

/** Returns a message box's position in the middle of its parent; empty if the parent is hidden. */
function centreOf(parent: PlatformWindow | undefined): { x?: number; y?: number } {
  if (!parent?.isVisible) return {};
  const { x, y, width, height } = parent.getBounds();
  // A parent at 100, 50 measuring 1000 by 700 puts the box at x = 100 + 270 = 370 and y = 50 + 240
  // = 290. A parent smaller than the box gives a negative offset, which keeps the centres aligned.
  return {
    x: x + Math.round((width - MESSAGE_SIZE.width) / 2),
    y: y + Math.round((height - MESSAGE_SIZE.height) / 2),
  };
}
