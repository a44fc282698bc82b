import type { ChildProcess } from 'node:child_process';
import { appendLogLines } from '../../../bridge/game-log.ts';
import { systemClock, type CancelTimer, type Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { signedExitCode } from '../../base/exit-code.ts';
import { createLogger } from '../../base/log.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { isAnyWindowVisible } from '../../core/windows/any-window.ts';
import { withoutToken } from '../sharing/redaction.ts';
import { Log4jEventParser } from './log4j-events.ts';
import { readLines } from './output-lines.ts';

const log = createLogger('Game/Output');

const VISIBLE_INTERVAL_MS = 50;
const HIDDEN_INTERVAL_MS = 500;
/** How fast a window can show the game's output. After many lines, the next are sent later. */
const PAGE_LINES_PER_MS = 10;
/** How long output is awaited after the exit: programs that the game started may keep it open. */
const LAST_OUTPUT_MS = 1000;

const CRASH_HINT_MARKER = '#@!@#';

export interface ProcessMonitorOptions {
  instanceId: string;
  process: ChildProcess;
  /** Removed from the output: some games print it, and players show their console to others. */
  accessToken?: string | undefined;
  onLine: (line: string) => void;
  /** Called once, after the last output, with -1 if the game couldn't start or was killed. */
  onExit: (exitCode: number) => void;
  clock?: Clock;
}

/** Follows one game: its output, line by line and in batches for the windows, and its end. */
export class ProcessMonitor {
  readonly #options: ProcessMonitorOptions;
  readonly #clock: Clock;
  /** One for each stream: events have several lines, and the lines of both streams arrive mixed. */
  readonly #parsers: Log4jEventParser[] = [];
  #crashHint: string | undefined;
  #isRunning = true;
  #pendingLines: string[] = [];
  #lastBatchLines = 0;
  #cancelBatch: CancelTimer | undefined;

  constructor(options: ProcessMonitorOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    const { process } = options;
    for (const stream of [process.stdout, process.stderr]) {
      if (!stream) continue;
      const parser = new Log4jEventParser(() => this.#clock.now());
      this.#parsers.push(parser);
      readLines(stream, (line) => this.#handleLines(parser.parseLine(line)));
    }
    process.once('exit', (code) => this.#finishAfterOutput(signedExitCode(code) ?? -1));
    process.on('error', (error) => this.#handleError(error));
  }

  /** The crash report that the game has named last. */
  getCrashHint(): string | undefined {
    return this.#crashHint;
  }

  #handleError(error: Error): void {
    if (this.#options.process.pid === undefined) {
      this.#finishRun(-1, `[ProcessMonitor] Error: ${error.message}`);
    } else {
      // A signal could not be sent, for instance. The game goes on.
      log.warn(`Game process of ${this.#options.instanceId}:`, error.message);
    }
  }

  /** Waits for the last lines: they name the crash report, and may arrive after the exit. */
  #finishAfterOutput(exitCode: number): void {
    const finish = () => {
      cancel();
      this.#finishRun(exitCode);
    };
    const cancel = this.#clock.after(LAST_OUTPUT_MS, finish);
    this.#options.process.once('close', finish);
  }

  #finishRun(exitCode: number, extraLine?: string): void {
    if (!this.#isRunning) return;
    this.#isRunning = false;
    try {
      if (extraLine !== undefined) this.#handleLines([extraLine]);
      for (const parser of this.#parsers) this.#handleLines(parser.flush());
      this.#sendBatch();
    } catch (error) {
      log.warn('Failed to flush game output on exit:', errorMessage(error));
    }
    this.#options.onExit(exitCode);
  }

  #handleLines(lines: readonly string[]): void {
    for (const printed of lines) {
      const line = withoutToken(printed, this.#options.accessToken);
      this.#options.onLine(line);
      this.#crashHint = extractCrashHint(line) ?? this.#crashHint;
      // If too many lines wait to be sent, drops some from the middle, as the game's console does.
      appendLogLines(this.#pendingLines, [line]);
    }
    if (this.#pendingLines.length > 0) this.#scheduleBatch();
  }

  #scheduleBatch(): void {
    if (this.#cancelBatch) return;
    const interval = isAnyWindowVisible() ? VISIBLE_INTERVAL_MS : HIDDEN_INTERVAL_MS;
    const wait = Math.max(interval, this.#lastBatchLines / PAGE_LINES_PER_MS);
    this.#cancelBatch = this.#clock.after(wait, () => this.#sendBatch());
  }

  #sendBatch(): void {
    this.#cancelBatch?.();
    this.#cancelBatch = undefined;
    const lines = this.#pendingLines;
    if (lines.length === 0) return;
    this.#pendingLines = [];
    this.#lastBatchLines = lines.length;
    const { instanceId } = this.#options;
    broadcastToWindows('game:output', { instanceId, lines, timestamp: this.#clock.now() });
  }
}

/** The crash report that a line of output names. */
export function extractCrashHint(line: string): string | undefined {
  const at = line.lastIndexOf(CRASH_HINT_MARKER);
  return (at !== -1 && line.slice(at + CRASH_HINT_MARKER.length).trim()) || undefined;
}
