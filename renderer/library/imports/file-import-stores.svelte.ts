/** Opens a dialog that imports a file. */
class FileImportStore {
  #isOpen = $state(false);
  #initialFilePath = $state<string | null>(null);

  get isOpen(): boolean {
    return this.#isOpen;
  }

  /** The file that the dialog starts with, such as one that was dropped on the window. */
  get initialFilePath(): string | null {
    return this.#initialFilePath;
  }

  open(filePath: string | null = null): void {
    this.#initialFilePath = filePath;
    this.#isOpen = true;
  }

  close(): void {
    this.#isOpen = false;
    this.#initialFilePath = null;
  }
}

export const importModpackDialogStore = new FileImportStore();

export const importOptifineDialogStore = new FileImportStore();
