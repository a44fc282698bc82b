import { BackEndError, NOT_SERVED } from '../../bridge/client.ts';

/** Logs a failed request, unless this version of the program just lacks what was asked for. */
export function logFailure(what: string, error: unknown): void {
  if (error instanceof BackEndError && error.code === NOT_SERVED) return;
  console.error(what, error);
}
