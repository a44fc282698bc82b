import { untrack } from 'svelte';
import { uniqueInstanceName } from '../../../bridge/unique-instance-name.ts';
import { api } from '../../base/api.ts';
import { fileFailureText } from '../../base/file-failure-text.ts';
import type { FileImportStore } from '../../library/imports/file-import-stores.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';

/** What an import dialog takes. Texts are functions, since the language may change. */
interface FileKind<Preview> {
  pickerTitle: () => string;
  /** Of the picker's filter. */
  name: string;
  /** Dropped files must have one of them; picked ones may have any. */
  extensions: readonly string[];
  /** What the file holds; null when it is of another kind. */
  preview: (filePath: string) => Promise<Preview | null>;
  /** The name that a new instance would have. */
  nameOf: (preview: Preview) => string;
  droppedOther: () => string;
  unrecognized: () => string;
  /** For a failure without a text. */
  unreadable: () => string;
}

type Phase<Preview> =
  | { kind: 'empty' }
  | { kind: 'loading' }
  | { kind: 'error'; message: string }
  | { kind: 'preview'; preview: Preview };

/**
 * The way of a file through an import dialog: it is picked or dropped, read, named and imported. To
 * be made in the dialog's component.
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
    // Reads the store's file, also one dropped on the window later: that waits for a running import.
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

  /** The first one counts. */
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

  /** Closes the dialog when `work` is done, unless the next file is waiting. */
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

/** Of a path of any system. */
export function fileNameOf(filePath: string): string {
  return filePath.split(/[/\\]/).at(-1)!;
}
