import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import type { Clock } from '../../base/clock.ts';

const PAUSE_MS = { first: 60_000, most: 1_800_000 };

interface Refusal {
  failure: ServiceResult<never>;
  /** The token that was refused. The service may accept another one. */
  accessToken: string | null;
  times: number;
  until: number;
}

/**
 * The service suspends accounts that repeat refused requests. So requests that the launcher sends
 * by itself pause after a refusal, longer every time. Meanwhile, `standing` returns the refusal.
 */
export class Refusals {
  readonly #clock: Clock;
  readonly #byRequest = new Map<string, Refusal>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Returns the last refusal if the request must not be sent again yet. */
  standing(request: string, accessToken: string | null): ServiceResult<never> | undefined {
    const refusal = this.#byRequest.get(request);
    const stands =
      refusal && refusal.accessToken === accessToken && this.#clock.now() < refusal.until;
    return stands ? refusal.failure : undefined;
  }

  note(
    request: string,
    accessToken: string | null,
    failure: ServiceResult<never> | undefined,
  ): void {
    if (!failure) return void this.#byRequest.delete(request);
    // Here the request wasn't refused: the connection or the service failed.
    if (failure.code === 'CONNECTION_ISSUE' || failure.code === 'SERVICE_NOT_AVAILABLE') return;
    const times = (this.#byRequest.get(request)?.times ?? 0) + 1;
    const pause = Math.min(PAUSE_MS.first * 2 ** (times - 1), PAUSE_MS.most);
    const until = this.#clock.now() + (failure.retryAfterMs ?? pause);
    this.#byRequest.set(request, { failure, accessToken, times, until });
  }
}
