import { createHash } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { ZipFile } from 'yazl';

export type Entries = Record<string, string | Buffer>;

/** Fixed, so that equal entries give equal bytes and hashes. */
const MODIFIED = new Date(2024, 0, 1);

export async function zip(entries: Entries): Promise<Buffer> {
  const file = new ZipFile();
  for (const [name, content] of Object.entries(entries)) {
    file.addBuffer(Buffer.from(content as string), name, { mtime: MODIFIED });
  }
  file.end();
  return buffer(file.outputStream);
}

/** A jar file; with a main class it can be run by `java`. */
export function jar(entries: Entries, mainClass?: string): Promise<Buffer> {
  const manifest = ['Manifest-Version: 1.0', ...(mainClass ? [`Main-Class: ${mainClass}`] : [])];
  return zip({ 'META-INF/MANIFEST.MF': `${manifest.join('\r\n')}\r\n\r\n`, ...entries });
}

/** A gzip-compressed tar archive whose files are all executable. */
export function tarGz(entries: Entries): Buffer {
  const blocks = Object.entries(entries).flatMap(([name, content]) => {
    const bytes = Buffer.from(content as string);
    const padding = Buffer.alloc((512 - (bytes.length % 512)) % 512);
    return [tarHeader(name, bytes.length), bytes, padding];
  });
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(1024)]));
}

function tarHeader(name: string, size: number): Buffer {
  const header = Buffer.alloc(512);
  const octal = (value: number, length: number) =>
    `${value.toString(8).padStart(length - 1, '0')}\0`;
  header.write(name, 0, 100);
  header.write(octal(0o755, 8), 100);
  header.write(octal(0, 8), 108);
  header.write(octal(0, 8), 116);
  header.write(octal(size, 12), 124);
  header.write(octal(MODIFIED.getTime() / 1000, 12), 136);
  header.write(' '.repeat(8), 148);
  header.write('0', 156);
  header.write('ustar\x0000', 257, 'latin1');
  const sum = header.reduce((total, byte) => total + byte, 0);
  header.write(`${sum.toString(8).padStart(6, '0')}\0 `, 148);
  return header;
}

export function hashOf(content: string | Buffer, algorithm = 'sha1'): string {
  return createHash(algorithm).update(content).digest('hex');
}

/** What a repository answers for a file, or for the ".sha1" beside it. */
export function answerFile(name: string, content: Buffer): { body: Buffer | string } {
  return { body: name.endsWith('.sha1') ? hashOf(content) : content };
}

/** A file as Mojang's JSON documents list it. */
export interface FileRecord {
  url: string;
  sha1: string;
  size: number;
}

export function fileRecord(url: string, content: Buffer): FileRecord {
  return { url, sha1: hashOf(content), size: content.length };
}
