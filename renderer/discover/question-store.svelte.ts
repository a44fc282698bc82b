interface Question<Payload, Answer> {
  payload: Payload;
  settle: (answer: Answer) => void;
}

/**
 * Questions that a dialog asks, one after the other. `open` returns a promise of the user's answer,
 * or of `dismissal` if the dialog is closed without a decision.
 */
export class QuestionStore<Payload, Answer> {
  /** The first is on screen, the others wait. */
  #questions = $state.raw<readonly Question<Payload, Answer>[]>([]);
  readonly #dismissal: Answer;

  constructor(dismissal: Answer) {
    this.#dismissal = dismissal;
  }

  get isOpen(): boolean {
    return this.#questions.length > 0;
  }

  /** What the question on screen is about. */
  get payload(): Payload | null {
    return this.#questions[0]?.payload ?? null;
  }

  open(payload: Payload): Promise<Answer> {
    return new Promise((settle) => {
      this.#questions = [...this.#questions, { payload, settle }];
    });
  }

  answer(answer: Answer): void {
    const [question, ...others] = this.#questions;
    this.#questions = others;
    question?.settle(answer);
  }

  cancel(): void {
    this.answer(this.#dismissal);
  }
}
