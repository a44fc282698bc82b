/** The text of any failure. */
export function errorMessage(error: unknown): string {
  // If none of a server's addresses answers, the error has no text, only an error for each, mostly alike.
  if (error instanceof AggregateError && error.message === '') {
    const reasons = error.errors.map((each) => [each?.code, errorMessage(each)] as const);
    return [...new Map(reasons).values()].join(', ');
  }
  return error instanceof Error ? error.message : String(error);
}
