/** Opens a dialog that imports a file. */
export class FileImportStore {
  #isOpen = $state(false);
  #initialFilePath = $state<string | null>(null);

  get isOpen(): boolean {
    return this.#isOpen;
  }

  /** A file that the dialog has yet to read, such as one that was dropped on the window. */
  get initialFilePath(): string | null {
    return this.#initialFilePath;
  }

  open(filePath: string | null = null): void {
    this.#initialFilePath = filePath;
    this.#isOpen = true;
  }

  takeFilePath(): string | null {
    const filePath = this.#initialFilePath;
    this.#initialFilePath = null;
    return filePath;
  }

  close(): void {
    this.#isOpen = false;
    this.#initialFilePath = null;
  }
}

export const importModpackDialogStore = new FileImportStore();

export const importOptifineDialogStore = new FileImportStore();
