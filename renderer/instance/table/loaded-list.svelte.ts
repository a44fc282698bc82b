/** A list from the back end. If requests overlap, only the answer to the latest one counts. */
export class LoadedList<Row> {
  readonly #request: () => Promise<readonly Row[]>;
  readonly #failureText: string;
  #rows = $state.raw<readonly Row[] | null>(null);
  #isLoading = $state(false);
  #loadNumber = 0;

  /** If a request fails, the log gets `failureText` and the reason. */
  constructor(request: () => Promise<readonly Row[]>, failureText: string) {
    this.#request = request;
    this.#failureText = failureText;
    void this.load();
  }

  get rows(): readonly Row[] {
    return this.#rows ?? [];
  }

  /** False until a request has ended, and again after `restart`. */
  get isReady(): boolean {
    return this.#rows !== null;
  }

  get isLoading(): boolean {
    return this.#isLoading;
  }

  async load(): Promise<void> {
    const number = ++this.#loadNumber;
    this.#isLoading = true;
    let rows: readonly Row[] = [];
    try {
      rows = await this.#request();
    } catch (error) {
      console.error(this.#failureText, error);
    }
    if (number !== this.#loadNumber) return;
    this.#rows = rows;
    this.#isLoading = false;
  }

  /** To be called when the request now asks for something else, such as another folder. */
  async restart(): Promise<void> {
    this.#rows = null;
    await this.load();
  }

  /** Applies a change that is known without asking the back end. */
  change(change: (rows: readonly Row[]) => readonly Row[]): void {
    this.#rows = change(this.rows);
    // The answer that is on its way may not contain the change yet.
    if (this.#isLoading) void this.load();
  }
}
