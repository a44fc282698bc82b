import { isFresh } from '../../../bridge/is-fresh.ts';
import type { CrashReport } from '../../../bridge/records/crash.ts';
import { api } from '../../base/api.ts';
import { m } from '../../messages/messages.ts';
import { crashDialogStore, type CrashDialogData } from '../crashes/crash-dialog-store.svelte.ts';
import { parseCrashReport } from './crash-report-text.ts';

/** For this long after a crash was shown, further signs of a crash are taken for the same one. */
const SUPPRESS_MS = 15_000;

/** How long a crashed game's report may take to be found. */
const EXIT_WAIT_MS = 2000;

/** How long a game may run on after it has written its report. */
const REPORT_WAIT_MS = 1500;

interface Delayed {
  timer: ReturnType<typeof setTimeout>;
  run: () => void;
}

interface Run {
  /** The instance's. */
  name: string;
  hasEnded: boolean;
  exitCode?: number;
}

/** Shows each crash once, whether the game's end or its crash report is seen first. */
export class CrashAnnouncer {
  readonly #runOf: (instanceId: string) => Run;
  /** When a crash of an instance was last shown. */
  readonly #shownAt = new Map<string, number>();
  readonly #exits = new Map<string, Delayed>();
  readonly #reports = new Map<string, Delayed>();

  constructor(runOf: (instanceId: string) => Run) {
    this.#runOf = runOf;
  }

  /** Drops the last run's crash if it isn't shown yet, and lets the new run's crash be shown. */
  gameStarts(instanceId: string): void {
    cancel(this.#exits, instanceId);
    this.#shownAt.delete(instanceId);
  }

  reportFound({ instanceId, instanceName, filename, content }: CrashReport): void {
    if (this.#wasJustShown(instanceId) || this.#reports.has(instanceId)) return;
    cancel(this.#exits, instanceId);
    const show = () => {
      const { exitCode } = this.#runOf(instanceId);
      this.#show({ instanceId, instanceName, filename, ...parseCrashReport(content), exitCode });
    };
    if (this.#runOf(instanceId).hasEnded) show();
    else delay(this.#reports, instanceId, REPORT_WAIT_MS, show);
  }

  gameCrashed(instanceId: string, exitCode: number | undefined): void {
    const report = cancel(this.#reports, instanceId);
    if (report) {
      report.run();
      return;
    }
    if (this.#wasJustShown(instanceId)) return;
    cancel(this.#exits, instanceId);
    delay(this.#exits, instanceId, EXIT_WAIT_MS, () =>
      this.#show({ instanceId, instanceName: this.#runOf(instanceId).name, exitCode }),
    );
  }

  /** Cancels the crash dialog. Call this if the game failed to start: another message says so. */
  withdraw(instanceId: string): void {
    cancel(this.#exits, instanceId);
  }

  stop(): void {
    for (const waiting of [this.#exits, this.#reports]) {
      for (const instanceId of waiting.keys()) cancel(waiting, instanceId);
    }
  }

  #show(crash: CrashDialogData): void {
    if (this.#wasJustShown(crash.instanceId)) return;
    this.#shownAt.set(crash.instanceId, Date.now());
    crashDialogStore.show(crash);
    api.notifications.show({
      event: 'game-crashed',
      title: m.notification_crash_title({ name: crash.instanceName }),
      body: m.notification_crash_body(),
    });
  }

  #wasJustShown(instanceId: string): boolean {
    return isFresh(this.#shownAt.get(instanceId) ?? -Infinity, SUPPRESS_MS);
  }
}

function delay(waiting: Map<string, Delayed>, key: string, ms: number, run: () => void): void {
  const timer = setTimeout(() => {
    waiting.delete(key);
    run();
  }, ms);
  waiting.set(key, { timer, run });
}

/** Returns the cancelled call, if one was waiting. */
function cancel(waiting: Map<string, Delayed>, key: string): Delayed | undefined {
  const delayed = waiting.get(key);
  clearTimeout(delayed?.timer);
  waiting.delete(key);
  return delayed;
}
