import { readFileSync } from 'node:fs';
import { errorMessage, StartError } from './errors.ts';

const problems: StartError[] = [];

/**
 * Fails with the first error that `readAtLoad` has caught. While the modules were loading, nothing
 * could show it to the player.
 */
export function checkStartFiles(): void {
  if (problems[0]) throw problems[0];
}

/** If `read` throws a `StartError`, keeps it for `checkStartFiles` and returns the fallback. */
export function readAtLoad<T>(read: () => T, fallback: T): T {
  try {
    return read();
  } catch (error) {
    if (!(error instanceof StartError)) throw error;
    problems.push(error);
    return fallback;
  }
}

/** Reads a JSON file that holds one object of texts. Fails on names that aren't in `known`. */
export function readTextRecord<K extends string>(
  file: string,
  known: readonly K[],
): Partial<Record<K, string>> {
  const value = parse(file);
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new StartError(`${file} must hold one JSON object`);
  }
  for (const [name, text] of Object.entries(value)) {
    if (!known.includes(name as K)) throw new StartError(`${file}: "${name}" is not known`);
    if (typeof text !== 'string') throw new StartError(`${file}: "${name}" must be a text`);
  }
  return value;
}

function parse(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    const reason = errorMessage(error).replaceAll(/\s+/g, ' ');
    throw new StartError(`${file} can't be read: ${reason}`);
  }
}
