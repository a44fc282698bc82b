/**
 * The reply to a request that may fail in normal use. `error` is a fixed code word or a text to
 * show. An unexpected failure rejects the request's promise instead.
 */
export type SuccessResult<Data = unknown, Failure = unknown> =
  ({ success: true } & Data) | ({ success: false; error: string } & Failure);
