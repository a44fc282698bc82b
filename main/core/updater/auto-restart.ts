import type { CancelTimer, Clock } from '../../base/clock.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Updater');

const COUNTDOWN_MS = 10_000;

export interface AutoRestartOptions {
  clock: Clock;
  /** A restart would break something off. */
  isWorkGoingOn: () => boolean;
  whenIdle: (run: () => void) => void;
  /** The player would lose what nobody has told him yet. */
  isUnwelcome: () => boolean;
  restart: () => void;
  /** A countdown has begun or ended. */
  onChange: () => void;
}

/** A restart that nobody has asked for: the player can see it coming and say no. */
export class AutoRestart {
  readonly #options: AutoRestartOptions;
  #isWaiting = false;
  #countdown: { endsAt: number; cancel: CancelTimer } | undefined;

  constructor(options: AutoRestartOptions) {
    this.#options = options;
  }

  /** Milliseconds since 1970; null while none counts down. */
  get endsAt(): number | null {
    return this.#countdown?.endsAt ?? null;
  }

  get isPlanned(): boolean {
    return this.#isWaiting || this.#countdown !== undefined;
  }

  /** After ten seconds, or ten seconds after games and installations have ended. */
  plan({ immediately = false } = {}): void {
    const { isWorkGoingOn, restart } = this.#options;
    if (isWorkGoingOn()) {
      log.info('Update downloaded while something is going on; deferring restart until its end');
      this.#wait();
    } else if (immediately) {
      restart();
    } else {
      this.#countDown();
    }
  }

  cancel(): void {
    this.#isWaiting = false;
    this.#countdown?.cancel();
    this.#countdown = undefined;
  }

  #wait(): void {
    if (this.#isWaiting) return;
    this.#isWaiting = true;
    this.#options.whenIdle(() => {
      // The player may have said no meanwhile.
      if (this.#isWaiting) this.#countDown();
    });
  }

  #countDown(): void {
    const { clock, isWorkGoingOn, isUnwelcome, restart, onChange } = this.#options;
    this.cancel();
    if (isUnwelcome()) {
      log.info('No restart: a crash would be forgotten that nobody has seen yet');
      return;
    }
    const cancel = clock.after(COUNTDOWN_MS, () => {
      this.#countdown = undefined;
      if (!isWorkGoingOn()) {
        restart();
        return;
      }
      log.info('Something was started during the restart countdown; deferring until its end');
      this.#wait();
      onChange();
    });
    this.#countdown = { endsAt: clock.now() + COUNTDOWN_MS, cancel };
    log.info('Restarting in 10s');
    onChange();
  }
}
