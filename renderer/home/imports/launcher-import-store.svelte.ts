import type { ImportSourceId } from '../../../bridge/records/launcher-import.ts';

/** Opens the dialog that imports from other launchers, and tells listeners of new instances. */
class LauncherImportStore {
  #isOpen = $state(false);
  #presetSource = $state<ImportSourceId | null>(null);
  readonly #listeners = new Set<(count: number) => void>();

  get isOpen(): boolean {
    return this.#isOpen;
  }

  /** The launcher to import from. If it is null, the dialog asks for one first. */
  get presetSource(): ImportSourceId | null {
    return this.#presetSource;
  }

  open(presetSource: ImportSourceId | null = null): void {
    this.#presetSource = presetSource;
    this.#isOpen = true;
  }

  close(): void {
    this.#isOpen = false;
  }

  /** Calls back with the number of new instances. Returns the function that stops listening. */
  onImported(listener: (count: number) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  reportImported(count: number): void {
    if (count > 0) for (const listener of this.#listeners) listener(count);
  }
}

export const launcherImportStore = new LauncherImportStore();
