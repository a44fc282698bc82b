import { closeSync, fstatSync, mkdirSync, openSync, renameSync, writeSync } from 'node:fs';
import path from 'node:path';
import { inspect } from 'node:util';

export type LogLevel = 'debug' | 'info' | 'warn' | 'error';

export type Logger = Record<LogLevel, (message: string, ...details: unknown[]) => void>;

/** A file that has grown past this is renamed to ".old", and a new one begins. */
const ROTATE_BYTES = 8 * 1024 * 1024;

let file: string | undefined;
let fd: number | undefined;
/** Of the open log file, in bytes. */
let size = 0;

/**
 * The logger of one module. The scope names the area and, after a slash, the part.
 * Never hand it a token or another secret.
 */
export function createLogger(scope: string): Logger {
  const at =
    (level: LogLevel) =>
    (message: string, ...details: unknown[]): void =>
      write(
        `${new Date().toISOString()} ${level.padEnd(5)} [${scope}] ${lineOf(message, details)}\n`,
      );
  return { debug: at('debug'), info: at('info'), warn: at('warn'), error: at('error') };
}

/** Sets the file for all log lines. Before that, and in unit tests, nothing is logged. */
export function openLog(name: string): void {
  file = name;
}

function lineOf(message: string, details: unknown[]): string {
  const texts = details.map((detail) =>
    typeof detail === 'string' ? detail : inspect(detail, { depth: 4, breakLength: Infinity }),
  );
  return [message, ...texts].join(' ');
}

function write(line: string): void {
  if (!file) return;
  try {
    fd ??= open(file);
    size += writeSync(fd, line);
    if (size < ROTATE_BYTES) return;
    closeSync(fd);
    fd = undefined;
  } catch {
    // A full or unwritable disk must not stop the program.
  }
}

function open(file: string): number {
  mkdirSync(path.dirname(file), { recursive: true });
  const opened = openSync(file, 'a');
  size = fstatSync(opened).size;
  if (size < ROTATE_BYTES) return opened;
  closeSync(opened);
  try {
    renameSync(file, `${file}.old`);
  } catch {
    // Windows refuses while another program has the file open. Tried again after ROTATE_BYTES more.
  }
  size = 0;
  return openSync(file, 'a');
}
