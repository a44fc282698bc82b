import type { CancelTimer, Clock } from '../../base/clock.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Updater');

const COUNTDOWN_MS = 10_000;

/** What a restart must not disturb. */
export interface OngoingWork {
  /** Whether a game is running, or work is going on that must not be interrupted. */
  isWorkGoingOn: () => boolean;
  /** Calls `run` as soon as no game is running and no other work goes on. */
  whenIdle: (run: () => void) => void;
  /** Like `whenIdle`, but ignores running games. Returns whether other work delays `run`. */
  whenDone: (run: () => void) => boolean;
  /** Whether a game has crashed, and the player doesn't know yet: after a restart nobody would tell him. */
  hasUnseenCrash: () => boolean;
}

export interface UpdateRestartOptions extends OngoingWork {
  clock: Clock;
  /** Whether the player can't go on without the update. */
  isLocked: () => boolean;
  /** Called when the moment for the restart has come. */
  install: (how: { unattended: boolean }) => void;
  /** Called when a countdown begins, and when one is over but the restart still has to wait. */
  onChange: () => void;
}

/** Finds the moment for the restart that brings an update. */
export class UpdateRestart {
  readonly #options: UpdateRestartOptions;
  /** True while a restart without a countdown waits for work to end. It can't be cancelled. */
  #isDue = false;
  /** The countdown begins as soon as no work goes on and no game is played. */
  #isWaiting = false;
  #countdown: { endsAt: number; cancel: CancelTimer } | undefined;

  constructor(options: UpdateRestartOptions) {
    this.#options = options;
  }

  /** When the countdown ends, in milliseconds since 1970. Null while there is no countdown. */
  get endsAt(): number | null {
    return this.#countdown?.endsAt ?? null;
  }

  /** Whether a countdown runs, or will begin. */
  get isPlanned(): boolean {
    return this.#isWaiting || this.#countdown !== undefined;
  }

  /** Restarts as the player asked, even during a game. Returns whether other work delays this. */
  request(): boolean {
    return this.#restart({ unattended: false });
  }

  /** Plans a restart that nobody has asked for. Usually a countdown lets the player cancel it. */
  plan(): void {
    const { isWorkGoingOn, isLocked } = this.#options;
    if (isWorkGoingOn()) {
      log.info('Update downloaded while something is going on; deferring restart until its end');
      this.#wait();
    } else if (isLocked()) {
      this.#restart({ unattended: true });
    } else {
      this.#countDown();
    }
  }

  /** Cancels a countdown, even before it begins. A restart without a countdown still comes. */
  cancel(): void {
    this.#isWaiting = false;
    this.#countdown?.cancel();
    this.#countdown = undefined;
  }

  #wait(): void {
    if (this.#isWaiting) return;
    this.#isWaiting = true;
    this.#options.whenIdle(() => {
      // The player may have cancelled the restart meanwhile.
      if (this.#isWaiting) this.#countDown();
    });
  }

  #countDown(): void {
    const { clock, isLocked, hasUnseenCrash, onChange } = this.#options;
    this.cancel();
    if (!isLocked() && hasUnseenCrash()) {
      log.info('No restart: a crash would be forgotten that nobody has seen yet');
      return;
    }
    const cancel = clock.after(COUNTDOWN_MS, () => this.#countdownEnded());
    this.#countdown = { endsAt: clock.now() + COUNTDOWN_MS, cancel };
    log.info('Restarting in 10s');
    onChange();
  }

  #countdownEnded(): void {
    this.#countdown = undefined;
    if (!this.#options.isWorkGoingOn()) {
      this.#restart({ unattended: true });
      return;
    }
    log.info('Something was started during the restart countdown; deferring until its end');
    this.#wait();
    this.#options.onChange();
  }

  /** Returns whether the restart has to wait. */
  #restart({ unattended }: { unattended: boolean }): boolean {
    this.cancel();
    // If a restart is waiting already, no second one is needed.
    this.#isDue ||= this.#options.whenDone(() => {
      this.#isDue = false;
      this.#options.install({ unattended });
    });
    return this.#isDue;
  }
}
