import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Content');

/** Undefined for a record whose form isn't known here: platforms move on, and launchers stay. */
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

/** Without those for which nothing is answered, and without odd ones, which take no others along. */
export function readRecords<Raw, Value extends object>(
  records: readonly Raw[],
  read: (record: Raw) => Value | undefined,
): Value[] {
  return records
    .map((record) => readRecord(record, read))
    .filter((value): value is Value => value !== undefined);
}

/** Fails for anything else, on which others would stumble later. */
export function text(value: string): string {
  if (typeof value !== 'string') throw new TypeError(`Not a text: ${JSON.stringify(value)}`);
  return value;
}
