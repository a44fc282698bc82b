import { isUtf8 } from 'node:buffer';
import type { Readable } from 'node:stream';
import type { TextDecoder } from 'node:util';
import { getSystemDecoder } from '../../base/system-text.ts';

const LINE_FEED = 10;
const RETURN = 13;
/** The rest of a longer line is dropped: a line without an end would fill the memory. */
const LONGEST_LINE_BYTES = 1024 * 1024;

/** Hands over the lines of a stream as they arrive, and the last one also without a line end. */
export function readLines(
  stream: Readable,
  onLine: (line: string) => void,
  oldDecoder: () => TextDecoder = getSystemDecoder,
): void {
  /** The beginning of a line whose end is still to come. */
  let rest: Buffer[] = [];
  let restBytes = 0;
  let endedWithReturn = false;

  stream.on('data', (chunk: Buffer) => {
    // A game can print faster than its lines are handled. The pause lets other work run.
    stream.pause();
    setImmediate(() => stream.resume());

    const end = Math.max(chunk.lastIndexOf(LINE_FEED), chunk.lastIndexOf(RETURN)) + 1;
    if (end === 0) {
      if (restBytes < LONGEST_LINE_BYTES) rest.push(chunk);
      restBytes += chunk.length;
      endedWithReturn = false;
      return;
    }
    let text = decode(Buffer.concat([...rest, chunk.subarray(0, end)]), oldDecoder);
    rest = end < chunk.length ? [chunk.subarray(end)] : [];
    restBytes = chunk.length - end;
    // The two characters of one line end may arrive apart.
    if (endedWithReturn && text.startsWith('\n')) text = text.slice(1);
    endedWithReturn = rest.length === 0 && text.endsWith('\r');
    if (text === '') return;
    text
      .split(/\r\n|\n|\r/)
      .slice(0, -1)
      .forEach(onLine);
  });
  stream.on('end', () => {
    if (rest.length > 0) onLine(decode(Buffer.concat(rest), oldDecoder));
  });
}

/** Game and mods may use different encodings: each line is decoded by itself. */
function decode(bytes: Buffer, oldDecoder: () => TextDecoder): string {
  if (isUtf8(bytes)) return bytes.toString();
  const lines: string[] = [];
  for (let start = 0; start < bytes.length;) {
    const end = bytes.indexOf(LINE_FEED, start) + 1 || bytes.length;
    const line = bytes.subarray(start, end);
    lines.push(isUtf8(line) ? line.toString() : oldDecoder().decode(line));
    start = end;
  }
  return lines.join('');
}
