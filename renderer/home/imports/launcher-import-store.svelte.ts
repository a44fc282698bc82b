import type { ImportSourceId } from '../../../bridge/records/launcher-import.ts';

/** Opens the dialog that brings instances over from other launchers. */
class LauncherImportStore {
  #isOpen = $state(false);
  #presetSource = $state<ImportSourceId | null>(null);

  get isOpen(): boolean {
    return this.#isOpen;
  }

  /** Without one, the dialog first asks for it. */
  get presetSource(): ImportSourceId | null {
    return this.#presetSource;
  }

  open(presetSource: ImportSourceId | null = null): void {
    this.#presetSource = presetSource;
    this.#isOpen = true;
  }

  close(): void {
    this.#isOpen = false;
    this.#presetSource = null;
  }
}

export const launcherImportStore = new LauncherImportStore();
