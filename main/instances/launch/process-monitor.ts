import type { ChildProcess } from 'node:child_process';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { systemClock, type CancelTimer, type Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { isAnyWindowVisible } from '../../core/windows/main-window.ts';
import { Log4jEventParser } from './log4j-events.ts';
import { readLines } from './output-lines.ts';

const log = createLogger('Game/Output');

const VISIBLE_INTERVAL_MS = 50;
const HIDDEN_INTERVAL_MS = 500;
/** More would keep the back end busy for too long at a time; the rest follows in the next batch. */
const MAX_BATCH_LINES = 5000;
/** A program that the game started may hold the pipes open for as long as it likes. */
const LAST_OUTPUT_MS = 1000;

const CRASH_HINT_MARKER = '#@!@#';

export interface ProcessMonitorOptions {
  instanceId: string;
  process: ChildProcess;
  onLine: (line: string) => void;
  /** Once, after the last output. -1: the game could not be started, or was ended by a signal. */
  onExit: (exitCode: number) => void;
  clock?: Clock;
}

/** Follows one game: its output, line by line and in batches for the windows, and its end. */
export class ProcessMonitor {
  readonly #options: ProcessMonitorOptions;
  readonly #clock: Clock;
  readonly #parser: Log4jEventParser;
  #crashHint: string | undefined;
  #isRunning = true;
  #pendingLines: string[] = [];
  #cancelBatch: CancelTimer | undefined;

  constructor(options: ProcessMonitorOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    this.#parser = new Log4jEventParser(() => this.#clock.now());
    const { process } = options;
    for (const stream of [process.stdout, process.stderr]) {
      if (stream) readLines(stream, (line) => this.#handleRawLine(line));
    }
    process.once('exit', (code) => this.#finishAfterOutput(code ?? -1));
    process.on('error', (error) => this.#handleError(error));
  }

  /** The crash report that the game has named last. */
  getCrashHint(): string | undefined {
    return this.#crashHint;
  }

  #handleError(error: Error): void {
    if (this.#options.process.pid === undefined) {
      void this.#finishRun(-1, `[ProcessMonitor] Error: ${error.message}`);
    } else {
      // A signal could not be sent, for instance. The game goes on.
      log.warn(`Game process of ${this.#options.instanceId}:`, error.message);
    }
  }

  /** The crash report's name is among the last lines, which may arrive after the exit. */
  #finishAfterOutput(exitCode: number): void {
    const finish = () => {
      cancel();
      void this.#finishRun(exitCode);
    };
    const cancel = this.#clock.after(LAST_OUTPUT_MS, finish);
    this.#options.process.once('close', finish);
  }

  async #finishRun(exitCode: number, extraLine?: string): Promise<void> {
    if (!this.#isRunning) return;
    this.#isRunning = false;
    try {
      if (extraLine !== undefined) this.#handleParsedLine(extraLine);
      const rest = this.#parser.flush();
      if (rest !== undefined) this.#handleParsedLine(rest);
      while (this.#pendingLines.length > 0) {
        this.#sendBatch();
        await nextTurn();
      }
    } catch (error) {
      log.warn('Failed to flush game output on exit:', errorMessage(error));
    }
    this.#options.onExit(exitCode);
  }

  #handleRawLine(line: string): void {
    const parsed = this.#parser.parseLine(line);
    if (parsed === undefined) return;
    if (typeof parsed === 'string') this.#handleParsedLine(parsed);
    else for (const part of parsed.formatted.split('\n')) this.#handleParsedLine(part);
  }

  #handleParsedLine(line: string): void {
    this.#options.onLine(line);
    this.#crashHint = extractCrashHint(line) ?? this.#crashHint;
    this.#pendingLines.push(line);
    this.#scheduleBatch();
  }

  #scheduleBatch(): void {
    if (this.#cancelBatch) return;
    const isSoon = isAnyWindowVisible() || this.#pendingLines.length > MAX_BATCH_LINES;
    const wait = isSoon ? VISIBLE_INTERVAL_MS : HIDDEN_INTERVAL_MS;
    this.#cancelBatch = this.#clock.after(wait, () => this.#sendBatch());
  }

  #sendBatch(): void {
    this.#cancelBatch?.();
    this.#cancelBatch = undefined;
    const lines = this.#pendingLines.slice(0, MAX_BATCH_LINES);
    this.#pendingLines = this.#pendingLines.slice(MAX_BATCH_LINES);
    if (lines.length === 0) return;
    const { instanceId } = this.#options;
    broadcastToWindows('game:output', { instanceId, lines, timestamp: this.#clock.now() });
    if (this.#pendingLines.length > 0) this.#scheduleBatch();
  }
}

/** The crash report that a line of output names. */
export function extractCrashHint(line: string): string | undefined {
  const at = line.lastIndexOf(CRASH_HINT_MARKER);
  return (at !== -1 && line.slice(at + CRASH_HINT_MARKER.length).trim()) || undefined;
}
