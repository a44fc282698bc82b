import { formatJvmArgs, tokenizeJvmArgs } from '../../../../bridge/jvm-args.ts';
import { api } from '../../../base/api.ts';

interface JvmArgRow {
  id: number;
  value: string;
}

let lastId = 0;

/**
 * Matches pasted text that must be split into arguments: it has a blank before an option, a value
 * after an option such as "--add-opens", or quotation marks. Other text is one argument, even with
 * blanks or an apostrophe in it, such as "-Dfolder=C:/My pack - Copy".
 */
const SEVERAL = /\s--?[a-z]|^\s*--\S+\s+\S|\B(["']).+\1/i;

/**
 * Arguments for Java while they are edited, as a list or as one text. The user's choice between the
 * two holds wherever arguments are edited.
 */
export class JvmArgList {
  readonly #onChange: (args: string[]) => void;
  #rows = $state.raw<readonly JvmArgRow[]>([]);
  /** The last paste that was split into rows, with the whole list before and after the paste. */
  #paste?: { id: number; before: readonly JvmArgRow[]; after: readonly JvmArgRow[] };
  #isText = $state(false);
  /** The text exactly as the user typed it; undefined until the user edits it. */
  #typedText = $state<string>();

  /** After each change by the user, `onChange` gets the arguments, without empty rows. */
  constructor(onChange: (args: string[]) => void) {
    this.#onChange = onChange;
    void this.#loadMode();
  }

  get rows(): readonly JvmArgRow[] {
    return this.#rows;
  }

  get isText(): boolean {
    return this.#isText;
  }

  get text(): string {
    return this.#typedText ?? formatJvmArgs(this.#rows.map(({ value }) => value));
  }

  /** Shows other arguments without calling `onChange`. */
  show(args: readonly string[]): void {
    this.#typedText = undefined;
    const isSame =
      args.length === this.#rows.length &&
      args.every((value, index) => value === this.#rows[index]!.value);
    if (!isSame) this.#rows = args.map(newRow);
  }

  setText(text: string): void {
    this.#typedText = text;
    this.#change(tokenizeJvmArgs(text).map(newRow));
  }

  setRow(id: number, value: string): void {
    this.#change(this.#rows.map((row) => (row.id === id ? { id, value } : row)));
  }

  /**
   * Like `setRow`, but for a row with pasted text: several arguments get a row each. Returns the id
   * of the last of these rows.
   */
  pasteRow(id: number, value: string): number {
    if (!SEVERAL.test(value)) {
      this.setRow(id, value);
      return id;
    }
    const before = this.#rows;
    const pasted = tokenizeJvmArgs(value).map(newRow);
    this.#change(before.flatMap((row) => (row.id === id ? pasted : row)));
    this.#paste = { id, before, after: this.#rows };
    return pasted.at(-1)?.id ?? id;
  }

  /**
   * Undoes a paste that was split into rows, if that was the last change. The browser can't undo
   * it, since the field is gone. Returns the id of the restored row, or undefined.
   */
  undoPaste(): number | undefined {
    if (this.#paste?.after !== this.#rows) return undefined;
    this.#change(this.#paste.before);
    return this.#paste.id;
  }

  addRow(): void {
    this.#change([...this.#rows, newRow('')]);
  }

  removeRow(id: number): void {
    this.#change(this.#rows.filter((row) => row.id !== id));
  }

  switchMode(): void {
    this.#isText = !this.#isText;
    this.#typedText = undefined;
    api.settings
      .set({ jvmArgsTextMode: this.#isText })
      .catch((error: unknown) => console.error('The way to edit arguments was not kept:', error));
  }

  #change(rows: readonly JvmArgRow[]): void {
    this.#rows = rows;
    this.#onChange(rows.map(({ value }) => value).filter((value) => value.trim()));
  }

  async #loadMode(): Promise<void> {
    try {
      this.#isText = await api.settings.get('jvmArgsTextMode');
    } catch (error) {
      console.error('The way to edit arguments is unknown:', error);
    }
  }
}

function newRow(value: string): JvmArgRow {
  return { id: ++lastId, value };
}
