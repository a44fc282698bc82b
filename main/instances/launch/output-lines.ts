import { StringDecoder } from 'node:string_decoder';
import type { Readable } from 'node:stream';

/** Hands over the lines of a stream as they arrive, and the last one also without a line end. */
export function readLines(stream: Readable, onLine: (line: string) => void): void {
  const decoder = new StringDecoder('utf8');
  let rest = '';
  let endedWithReturn = false;

  stream.on('data', (chunk: Buffer) => {
    // A game can print faster than its lines are handled. Others get their turn in between.
    stream.pause();
    setImmediate(() => stream.resume());

    let text = decoder.write(chunk);
    // The two characters of one line end may arrive apart.
    if (endedWithReturn && text.startsWith('\n')) text = text.slice(1);
    endedWithReturn = text.endsWith('\r');
    if (text === '') return;
    const lines = text.split(/\r\n|\n|\r/);
    lines[0] = rest + lines[0];
    rest = lines.pop()!;
    lines.forEach(onLine);
  });
  stream.on('end', () => {
    rest += decoder.end();
    if (rest !== '') onLine(rest);
  });
}
