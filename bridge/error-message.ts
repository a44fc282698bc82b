/** The text of any failure. */
export function errorMessage(error: unknown): string {
  // None of a server's addresses answers: each has failed by itself, mostly for the same reason.
  if (error instanceof AggregateError && error.message === '') {
    const reasons = error.errors.map((each) => [each?.code, errorMessage(each)] as const);
    return [...new Map(reasons).values()].join(', ');
  }
  return error instanceof Error ? error.message : String(error);
}
