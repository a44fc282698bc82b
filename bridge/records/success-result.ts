/**
 * The reply of a request whose failure is expected. `error` is a fixed code word or a text to show.
 * Unexpected failures reject the request instead.
 */
export type SuccessResult<Data = unknown, Failure = unknown> =
  ({ success: true } & Data) | ({ success: false; error: string } & Failure);
