import { formatJvmArgs, tokenizeJvmArgs } from '../../../../bridge/jvm-args.ts';
import { api } from '../../../base/api.ts';

interface JvmArgRow {
  id: number;
  value: string;
}

let lastId = 0;

/**
 * Arguments for Java while they are edited, as a list or as one text. Which of the two is the same
 * wherever arguments are edited.
 */
export class JvmArgList {
  readonly #onChange: (args: string[]) => void;
  #rows = $state.raw<readonly JvmArgRow[]>([]);
  #isText = $state(false);
  /** As the user typed it; undefined until then. */
  #typedText = $state<string>();

  /** `onChange` gets the arguments after each change of the user's; rows left empty are none. */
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

  /** Not a change of the user's. */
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
