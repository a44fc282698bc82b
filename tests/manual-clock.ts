import type { CancelTimer, Clock } from '../main/base/clock.ts';

interface Timer {
  at: number;
  /** Milliseconds between the runs of a repeating timer. */
  every?: number;
  run: () => void;
}

/** A clock that moves only when a test says so. */
export class ManualClock implements Clock {
  #now: number;
  #timers: Timer[] = [];

  constructor(now = Date.UTC(2026, 0, 1)) {
    this.#now = now;
  }

  now(): number {
    return this.#now;
  }

  after(ms: number, run: () => void): CancelTimer {
    return this.#add({ at: this.#now + ms, run });
  }

  every(ms: number, run: () => void): CancelTimer {
    return this.#add({ at: this.#now + ms, every: ms, run });
  }

  /** How long until each waiting timer fires, soonest first. */
  get waits(): number[] {
    return this.#timers.map((timer) => timer.at - this.#now).sort((a, b) => a - b);
  }

  /** Runs the timers that fall due within this time, soonest first. */
  advance(ms: number): void {
    const end = this.#now + ms;
    for (;;) {
      const due = this.#timers.filter((timer) => timer.at <= end).sort((a, b) => a.at - b.at)[0];
      if (!due) break;
      this.#now = due.at;
      if (due.every === undefined) this.#timers = this.#timers.filter((timer) => timer !== due);
      else due.at += due.every;
      due.run();
    }
    this.#now = end;
  }

  #add(timer: Timer): CancelTimer {
    this.#timers.push(timer);
    return () => {
      this.#timers = this.#timers.filter((other) => other !== timer);
    };
  }
}
