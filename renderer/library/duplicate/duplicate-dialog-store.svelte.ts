/*
 * Remembers which instance the duplicate dialog is about; the dialog counts as open as long as one
 * is set, so no separate flag can disagree.
 */
import type { InstanceRecord } from '../../../bridge/records/instances.ts';

class DuplicateDialogStore {
  #instance = $state.raw<InstanceRecord | null>(null);

  get isOpen(): boolean {
    return this.#instance !== null;
  }

  get instance(): InstanceRecord | null {
    return this.#instance;
  }

  open(instance: InstanceRecord): void {
    this.#instance = instance;
  }

  close(): void {
    this.#instance = null;
  }
}

export const duplicateDialogStore = new DuplicateDialogStore();
