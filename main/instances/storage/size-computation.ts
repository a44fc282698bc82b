import type { StorageItemSize } from '../../../bridge/records/storage.ts';
import { folderSize } from '../../base/files/folder-size.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Storage');

export interface MeasuredItem extends Omit<StorageItemSize, 'sizeBytes'> {
  path: string;
}

/** Measures folders one after another. A new call of `run` stops the one before. */
export class SizeComputation {
  readonly #measure: typeof folderSize;
  #running: AbortController | undefined;

  constructor(measure = folderSize) {
    this.#measure = measure;
  }

  /** Resolves when every size was told, or another call has taken over. */
  async run(items: MeasuredItem[], tell: (size: StorageItemSize) => void): Promise<void> {
    this.#running?.abort();
    this.#running = new AbortController();
    const { signal } = this.#running;
    for (const { path, ...item } of items) {
      if (signal.aborted) return;
      const sizeBytes = await this.#measure(path, signal).catch((error: unknown) => {
        log.warn(`Failed to compute size for ${path}`, error);
        return 0;
      });
      if (signal.aborted) return;
      tell({ ...item, sizeBytes });
    }
  }
}
