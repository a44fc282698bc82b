import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Content');

/** Undefined for a record that can't be read, as when a platform has changed its format. */
export function readRecord<Raw, Value>(
  record: Raw,
  read: (record: Raw) => Value,
): Value | undefined {
  try {
    return read(record);
  } catch (error) {
    log.warn('A record of a platform is left out:', errorMessage(error));
    return undefined;
  }
}

/** Leaves out records that can't be read, and those for which `read` returns undefined. */
export function readRecords<Raw, Value extends object>(
  records: readonly Raw[],
  read: (record: Raw) => Value | undefined,
): Value[] {
  return records
    .map((record) => readRecord(record, read))
    .filter((value): value is Value => value !== undefined);
}

/** Returns the value. Throws if it isn't a string, since that would cause errors later. */
export function text(value: string): string {
  if (typeof value !== 'string') throw new TypeError(`Not a text: ${JSON.stringify(value)}`);
  return value;
}
