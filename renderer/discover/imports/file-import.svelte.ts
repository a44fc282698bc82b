import { untrack } from 'svelte';
import { uniqueInstanceName } from '../../../bridge/unique-instance-name.ts';
import { api } from '../../base/api.ts';
import { fileFailureText } from '../../base/file-failure-text.ts';
import type { FileImportStore } from '../../library/imports/file-import-stores.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';

/** The files that an import dialog accepts. Texts are functions, since the language may change. */
interface FileKind<Preview> {
  pickerTitle: () => string;
  /** What the file picker calls such files. */
  name: string;
  /** A dropped file must have one of these. The file picker also offers all other files. */
  extensions: readonly string[];
  /** What the file holds; null when it is of another kind. */
  preview: (filePath: string) => Promise<Preview | null>;
  /** The name that a new instance would have. */
  nameOf: (preview: Preview) => string;
  droppedOther: () => string;
  unrecognized: () => string;
  /** Shown for a failure that has no text of its own. */
  unreadable: () => string;
}

type Phase<Preview> =
  | { kind: 'empty' }
  | { kind: 'loading' }
  | { kind: 'error'; message: string }
  | { kind: 'preview'; preview: Preview };

/**
 * The steps of an import dialog: a file is picked or dropped, read, named and imported. Create the
 * object in the dialog's component.
 */
export class FileImport<Preview> {
  readonly #store: FileImportStore;
  readonly #kind: FileKind<Preview>;
  #filePath = $state('');
  #phase = $state.raw<Phase<Preview>>({ kind: 'empty' });
  #isImporting = $state(false);
  /** The number of the last reading: the results of earlier ones are dropped. */
  #reading = 0;

  instanceName = $state('');

  constructor(store: FileImportStore, kind: FileKind<Preview>) {
    this.#store = store;
    this.#kind = kind;
    // Reads the file that the dialog was opened with, and any that is dropped on the window later.
    // While an import is running, the file waits.
    $effect(() => {
      if (!store.initialFilePath || this.#isImporting) return;
      untrack(() => void this.read(store.takeFilePath()!));
    });
  }

  get filePath(): string {
    return this.#filePath;
  }

  get fileName(): string {
    return fileNameOf(this.#filePath);
  }

  get phase(): Phase<Preview> {
    return this.#phase;
  }

  get isImporting(): boolean {
    return this.#isImporting;
  }

  get canImport(): boolean {
    return this.#phase.kind === 'preview' && this.instanceName.trim() !== '' && !this.#isImporting;
  }

  async read(filePath: string): Promise<void> {
    const reading = ++this.#reading;
    this.#filePath = filePath;
    this.#phase = { kind: 'loading' };
    const phase = await this.#look(filePath);
    if (reading !== this.#reading) return;
    if (phase.kind === 'preview') {
      const name = this.#kind.nameOf(phase.preview);
      this.instanceName = uniqueInstanceName(name, instancesStore.instances);
    }
    this.#phase = phase;
  }

  async browse(): Promise<void> {
    const { pickerTitle, name, extensions } = this.#kind;
    const filePath = await api.dialog.openFile({
      title: pickerTitle(),
      filters: [
        { name, extensions: [...extensions] },
        { name: 'All Files', extensions: ['*'] },
      ],
    });
    if (filePath) await this.read(filePath);
  }

  /** Reads only the first file. */
  async takeDropped([file]: readonly File[]): Promise<void> {
    const filePath = file ? await api.utils.getPathForFile(file) : '';
    const isWanted = this.#kind.extensions.some((each) =>
      filePath.toLowerCase().endsWith(`.${each}`),
    );
    if (isWanted) return this.read(filePath);
    this.#reading++;
    this.#filePath = filePath;
    this.#phase = { kind: 'error', message: this.#kind.droppedOther() };
  }

  /** Runs `work`, then closes the dialog unless another file waits to be read. */
  async import(work: (name: string, preview: Preview) => Promise<void>): Promise<void> {
    if (this.#phase.kind !== 'preview' || !this.canImport) return;
    this.#isImporting = true;
    try {
      await work(this.instanceName.trim(), this.#phase.preview);
      if (!this.#store.initialFilePath) this.#store.close();
    } catch (error) {
      this.#phase = this.#failure(error);
    }
    this.#isImporting = false;
  }

  close(): void {
    if (!this.#isImporting) this.#store.close();
  }

  async #look(filePath: string): Promise<Phase<Preview>> {
    try {
      const preview = await this.#kind.preview(filePath);
      if (preview) return { kind: 'preview', preview };
      return { kind: 'error', message: this.#kind.unrecognized() };
    } catch (error) {
      return this.#failure(error);
    }
  }

  #failure(error: unknown): Phase<Preview> {
    return { kind: 'error', message: fileFailureText(error) || this.#kind.unreadable() };
  }
}

/** Works with the paths of every operating system. */
export function fileNameOf(filePath: string): string {
  return filePath.split(/[/\\]/).at(-1)!;
}
