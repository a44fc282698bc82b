/*
 * Holds whether the settings dialog is open as shared reactive state, and reports each opening
 * through `trackEvent`.
 */
import { trackEvent } from '../base/track-event.ts';

class SettingsModalStore {
  #isOpen = $state(false);

  get isOpen(): boolean {
    return this.#isOpen;
  }

  open(): void {
    this.#isOpen = true;
    trackEvent('settings_opened');
  }

  close(): void {
    this.#isOpen = false;
  }
}

export const settingsModalStore = new SettingsModalStore();
