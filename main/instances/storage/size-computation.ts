import type { StorageItemSize } from '../../../bridge/records/storage.ts';
import { directorySize, newCancelToken, type CancelToken } from '../../base/files/folder-size.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Storage');

export interface MeasuredItem extends Omit<StorageItemSize, 'sizeBytes'> {
  path: string;
}

/** Measures folders one after another. Whoever asks anew ends the measuring before. */
export class SizeComputation {
  readonly #measure: typeof directorySize;
  #token: CancelToken | undefined;

  constructor(measure = directorySize) {
    this.#measure = measure;
  }

  /** Resolves when every size was told, or another call has taken over. */
  async run(items: MeasuredItem[], tell: (size: StorageItemSize) => void): Promise<void> {
    if (this.#token) this.#token.cancelled = true;
    const token = newCancelToken();
    this.#token = token;
    for (const { path, ...item } of items) {
      if (token.cancelled) return;
      const sizeBytes = await this.#measure(path, token).catch((error: unknown) => {
        log.warn(`Failed to compute size for ${path}`, error);
        return 0;
      });
      if (token.cancelled) return;
      tell({ ...item, sizeBytes });
    }
    this.#token = undefined;
  }
}
