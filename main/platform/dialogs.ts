import { randomUUID } from 'node:crypto';
import { PAGE_ORIGIN } from '../../bridge/scheme-address.ts';
import { createLogger } from '../base/log.ts';
import type { BrowserHost } from './browser/host.ts';
import { Page } from './browser/page.ts';
import { splitDefaultPath, type FileDialogRequest, type ShowFileDialog } from './file-dialogs.ts';
import { MESSAGE_SCRIPT, messagePage } from './message-page.ts';
import type { PageServer } from './page-server.ts';
import type { Dialogs, PlatformWindow } from './platform.ts';

const log = createLogger('Dialogs');

const MESSAGE_SIZE = { width: 460, height: 220 };

export class DesktopDialogs implements Dialogs {
  readonly #isHeadless: boolean;
  readonly #showFileDialog: () => Promise<ShowFileDialog>;
  readonly #host: BrowserHost;
  readonly #server: PageServer;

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

  open(options: Parameters<Dialogs['open']>[0]): Promise<string[]> {
    return this.#askForFiles({
      kind: options.select,
      title: options.title,
      filters: options.filters ?? [],
      multiple: options.multiple ?? false,
      ...splitDefaultPath(options.defaultPath),
    });
  }

  async save(options: Parameters<Dialogs['save']>[0]): Promise<string | undefined> {
    const [chosen] = await this.#askForFiles({
      kind: 'save',
      title: options.title,
      filters: options.filters ?? [],
      multiple: false,
      ...splitDefaultPath(options.defaultPath),
    });
    return chosen;
  }

  /** Closing the box presses the last button. */
  async message(
    options: Parameters<Dialogs['message']>[0],
    parent?: PlatformWindow,
  ): Promise<number> {
    const last = options.buttons.length - 1;
    if (this.#isHeadless) {
      log.info(`Nobody can see the message "${options.message}"`);
      return last;
    }
    const path = `/@message/${randomUUID()}.html`;
    this.#server.addPage(path, messagePage(options));
    const answered = Promise.withResolvers<number>();
    const page = await Page.open(
      this.#host,
      {
        address: PAGE_ORIGIN + path,
        place: { bounds: { ...MESSAGE_SIZE, ...centreOf(parent) }, isMaximized: false },
        colorScheme: 'dark',
        backgroundColor: '#18181b',
        server: this.#server,
      },
      {
        onAddress: (address) => {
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
    this.#server.removePage(path);
    page.close();
    return button;
  }

  async #askForFiles(request: FileDialogRequest): Promise<string[]> {
    if (this.#isHeadless) {
      log.info(`Nobody can see the dialog "${request.title}": it counts as cancelled`);
      return [];
    }
    try {
      const show = await this.#showFileDialog();
      return await show(request);
    } catch (error) {
      log.error(`The dialog "${request.title}" can't be shown and counts as cancelled:`, error);
      return [];
    }
  }
}

/** Where a message lies in the middle of its window. */
function centreOf(parent: PlatformWindow | undefined): { x?: number; y?: number } {
  if (!parent?.isVisible) return {};
  const { x, y, width, height } = parent.getBounds();
  return {
    x: x + Math.round((width - MESSAGE_SIZE.width) / 2),
    y: y + Math.round((height - MESSAGE_SIZE.height) / 2),
  };
}
