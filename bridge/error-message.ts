export function errorMessage(error: unknown): string {
  // If a server has several addresses and all fail, the error has no message of its own, only an
  // error for each address. Of those with the same code, one is enough.
  if (error instanceof AggregateError && error.message === '') {
    const reasons = error.errors.map((each) => [each?.code, errorMessage(each)] as const);
    return [...new Map(reasons).values()].join(', ');
  }
  return error instanceof Error ? error.message : String(error);
}
