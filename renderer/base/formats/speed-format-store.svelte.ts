/*
 * Shares the chosen speed unit as reactive state and keeps it in `localStorage`. A stored value
 * other than "bits", or none, counts as bytes.
 */
import { STORAGE_KEYS } from '../preferences/storage-keys.ts';

export type SpeedFormat = 'bits' | 'bytes';

class SpeedFormatStore {
  #format = $state<SpeedFormat>(
    localStorage.getItem(STORAGE_KEYS.SPEED_FORMAT) === 'bits' ? 'bits' : 'bytes',
  );

  get format(): SpeedFormat {
    return this.#format;
  }

  setFormat(format: SpeedFormat): void {
    this.#format = format;
    localStorage.setItem(STORAGE_KEYS.SPEED_FORMAT, format);
  }
}

export const speedFormatStore = new SpeedFormatStore();
