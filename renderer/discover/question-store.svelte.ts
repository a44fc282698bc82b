/**
 * A question that a dialog asks. Whoever opens it gets the answer as a promise; there is one
 * question at a time, and whatever closes it without a decision is its dismissal.
 */
export class QuestionStore<Payload, Answer> {
  #payload = $state.raw<Payload | null>(null);
  #settle: ((answer: Answer) => void) | undefined;
  readonly #dismissal: Answer;

  constructor(dismissal: Answer) {
    this.#dismissal = dismissal;
  }

  get isOpen(): boolean {
    return this.#payload !== null;
  }

  /** What is asked about. */
  get payload(): Payload | null {
    return this.#payload;
  }

  /** Dismisses the question that is open. */
  open(payload: Payload): Promise<Answer> {
    this.#settle?.(this.#dismissal);
    this.#payload = payload;
    return new Promise((resolve) => (this.#settle = resolve));
  }

  answer(answer: Answer): void {
    const settle = this.#settle;
    this.#settle = undefined;
    this.#payload = null;
    settle?.(answer);
  }

  cancel(): void {
    this.answer(this.#dismissal);
  }
}
