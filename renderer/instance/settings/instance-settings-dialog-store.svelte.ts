/*
 * Keeps one record of what the settings dialog shows. The dialog is open exactly while that record
 * exists, so an instance and its delete callback always arrive and vanish in one assignment.
 */
import type { InstanceRecord } from '../../../bridge/records/instances.ts';

class InstanceSettingsDialogStore {
  #shown = $state.raw<{ instance: InstanceRecord; onDelete?: () => void }>();

  get isOpen(): boolean {
    return this.#shown !== undefined;
  }

  get instance(): InstanceRecord | undefined {
    return this.#shown?.instance;
  }

  get onDelete(): (() => void) | undefined {
    return this.#shown?.onDelete;
  }

  open(instance: InstanceRecord, onDelete?: () => void): void {
    this.#shown = { instance, onDelete };
  }

  close(): void {
    this.#shown = undefined;
  }
}

export const instanceSettingsDialogStore = new InstanceSettingsDialogStore();
