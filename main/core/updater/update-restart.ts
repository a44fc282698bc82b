import type { CancelTimer, Clock } from '../../base/clock.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Updater');

const COUNTDOWN_MS = 10_000;

/** What a restart must not disturb. */
export interface OngoingWork {
  /** Whether a game is played, or other work would be broken off. */
  isWorkGoingOn: () => boolean;
  /** Runs as soon as no work goes on. */
  whenIdle: (run: () => void) => void;
  /** Runs as soon as a restart breaks no work off; games outlast it. Returns whether it has to wait. */
  whenDone: (run: () => void) => boolean;
  /** Whether a game has crashed, and the player doesn't know yet: after a restart nobody would tell him. */
  hasUnseenCrash: () => boolean;
}

export interface UpdateRestartOptions extends OngoingWork {
  clock: Clock;
  /** Whether the player can't go on without the update. */
  isLocked: () => boolean;
  /** The moment has come. */
  install: (how: { unattended: boolean }) => void;
  /** A countdown has begun or ended. */
  onChange: () => void;
}

/** Finds the moment for the restart that brings an update. */
export class UpdateRestart {
  readonly #options: UpdateRestartOptions;
  /** The restart comes as soon as it breaks no work off. */
  #isDue = false;
  /** The countdown begins as soon as no work goes on and no game is played. */
  #isWaiting = false;
  #countdown: { endsAt: number; cancel: CancelTimer } | undefined;

  constructor(options: UpdateRestartOptions) {
    this.#options = options;
  }

  /** Milliseconds since 1970; null while none counts down. */
  get endsAt(): number | null {
    return this.#countdown?.endsAt ?? null;
  }

  /** Whether a countdown runs, or will begin. */
  get isPlanned(): boolean {
    return this.#isWaiting || this.#countdown !== undefined;
  }

  /** For a player who asks for it: a game doesn't hold it up. Returns whether other work does. */
  request(): boolean {
    return this.#restart({ unattended: false });
  }

  /** For a restart that nobody has asked for: the player sees it coming, and can say no. */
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

  /** Nothing is planned any more. A restart that is due still comes. */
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

  /** Returns whether it has to wait. */
  #restart({ unattended }: { unattended: boolean }): boolean {
    this.cancel();
    // A restart that waits already is enough.
    this.#isDue ||= this.#options.whenDone(() => {
      this.#isDue = false;
      this.#options.install({ unattended });
    });
    return this.#isDue;
  }
}
