/*
 * Joins two things that run side by side: the browser fetching a file into a folder of the
 * profile, and the player choosing where it goes. The first event of a download opens the dialog
 * and stores its promise under the download's guid. The final event waits for that promise, copies
 * the file to the chosen place and removes the fetched one. Failures end in a message box.
 */
import { mkdirSync } from 'node:fs';
import { copyFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { errorMessage, isDiskFull } from '../base/errors.ts';
import { createLogger } from '../base/log.ts';
import type { BrowserConnection, BrowserEvent } from './browser/connection.ts';
import type { Dialogs } from './platform.ts';

const log = createLogger('Windows/Downloads');

/** Asks the player where to save a file that a page offers. The browser fetches it meanwhile. */
export class PageDownloads {
  readonly #profileDir: () => string;
  readonly #dialogs: Dialogs;
  readonly #targets = new Map<string, Promise<string | undefined>>();

  constructor(options: { profileDir: () => string; dialogs: Dialogs }) {
    this.#profileDir = options.profileDir;
    this.#dialogs = options.dialogs;
  }

  get #folder(): string {
    return path.join(this.#profileDir(), 'downloads');
  }

  watch(connection: BrowserConnection): void {
    mkdirSync(this.#folder, { recursive: true });
    connection
      .send('Browser.setDownloadBehavior', {
        // The browser names the file: the name that a page gives could lead to another folder.
        behavior: 'allowAndName',
        downloadPath: this.#folder,
        eventsEnabled: true,
      })
      .catch((error: unknown) => log.debug('No downloads from pages:', errorMessage(error)));
  }

  receive(method: string, params: BrowserEvent['params']): void {
    if (method === 'Browser.downloadWillBegin') {
      const { guid, suggestedFilename } = params as { guid: string; suggestedFilename: string };
      // The suggested name comes from the page, so folders in it are dropped: "../../log.txt"
      // becomes "log.txt".
      const defaultPath = path.join(homedir(), 'Downloads', path.basename(suggestedFilename));
      this.#targets.set(guid, this.#dialogs.save({ title: 'Save File', defaultPath }));
    } else if (method === 'Browser.downloadProgress') {
      const { guid, state } = params as { guid: string; state: string };
      if (state === 'inProgress') return;
      // The first catch handles a failed save, the second a failure to show the message about it.
      // Without the second, that would be an unhandled rejection.
      this.#finish(guid, state === 'completed')
        .catch((error: unknown) => this.#tellFailure(error))
        .catch((error: unknown) => log.warn('Nobody was told of that:', error));
    }
  }

  async #finish(guid: string, isComplete: boolean): Promise<void> {
    // The fetch may end while the dialog is still open, and the file then waits here. An unknown
    // guid gives undefined and is treated like a cancelled dialog.
    const target = await this.#targets.get(guid);
    this.#targets.delete(guid);
    const fetched = path.join(this.#folder, guid);
    try {
      // Tested before completeness, so a player who cancelled hears nothing of a broken download.
      // The fetched file is removed all the same.
      if (!target) return;
      if (!isComplete) throw new Error('The browser has stopped before the end.');
      await copyFile(fetched, target);
    } finally {
      await rm(fetched, { force: true });
    }
  }

  async #tellFailure(error: unknown): Promise<void> {
    log.error('A file of a page could not be saved:', error);
    await this.#dialogs.message({
      type: 'error',
      title: 'Save File',
      message: isDiskFull(error)
        ? 'The file could not be saved: the disk is full.'
        : 'The file could not be saved. Try another folder.',
      detail: errorMessage(error),
      buttons: ['OK'],
    });
  }
}
