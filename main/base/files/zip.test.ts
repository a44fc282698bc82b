/*
 * Tests writing, listing, reading and unpacking archives, each time in a temporary folder that is
 * removed afterwards. The archives come from the writer under test, except where a small one needs
 * 64-bit fields, which yazl can be made to use. To get a malformed archive, a test writes a good
 * one and then overwrites bytes in place without moving any others, so that the offsets stored in
 * it still hold and only the intended defect is seen.
 */
import { randomBytes } from 'node:crypto';
import fsPromises, { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ZipFile } from 'yazl';
import { spyInModules } from '../../../tests/builtin-spies.ts';
import { whenFlushFails } from '../../../tests/failing-flush.ts';
import { listFilesRecursive } from './walk.ts';
import { extractZip } from './zip-extract.ts';
import {
  isWholeZip,
  listZipEntries,
  readAllZipEntries,
  readZipEntries,
  readZipEntry,
} from './zip-read.ts';
import { writeZip } from './zip-write.ts';

let folder: string;
let file: string;

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'zip-'));
  file = path.join(folder, 'a.zip');
});
afterEach(() => rm(folder, { recursive: true }));

/** Larger than what is unpacked in memory, and not all alike. */
const large = Buffer.from(Array.from({ length: 300_000 }, (_, n) => `${n} `).join(''));

async function write(contents: Record<string, string | Buffer>): Promise<void> {
  const entries = Object.entries(contents);
  await writeZip(
    entries.map(([dest, data]) => ({ kind: 'data', dest, data: Buffer.from(data) })),
    file,
  );
}

/** Puts another text of the same length into the archive, which no careful writer would. */
async function tamper(from: string, to: string): Promise<void> {
  // Latin-1 maps every byte to one character and back, so binary data survives. The texts passed
  // in therefore stand for bytes, and a name is changed both in its header and in the directory.
  const bytes = await readFile(file, 'latin1');
  expect(to).toHaveLength(from.length);
  await writeFile(file, bytes.replaceAll(from, to), 'latin1');
}

test('files and bytes come back from an archive', async () => {
  const source = path.join(folder, 'source.txt');
  await writeFile(source, 'from disk');
  // The folder `new` isn't there yet, and the backslash in the first name comes back as a slash.
  await writeZip(
    [
      { kind: 'file', src: source, dest: 'sub\\disk.txt' },
      { kind: 'data', data: large, dest: 'größe.bin' },
      { kind: 'data', data: Buffer.alloc(0), dest: 'empty' },
    ],
    path.join(folder, 'new', 'b.zip'),
  );
  await extractZip(path.join(folder, 'new', 'b.zip'), path.join(folder, 'out'));
  expect((await listFilesRecursive(path.join(folder, 'out'))).sort()).toEqual([
    'empty',
    'größe.bin',
    'sub/disk.txt',
  ]);
  expect(await readFile(path.join(folder, 'out/sub/disk.txt'), 'utf8')).toBe('from disk');
  expect((await readFile(path.join(folder, 'out/größe.bin'))).equals(large)).toBe(true);
});

test('an archive can be written to a drive’s root, which Windows refuses to make anew', async () => {
  const refusal = Object.assign(new Error('EPERM'), { code: 'EPERM' });
  spyInModules(vi.spyOn(fsPromises, 'mkdir').mockRejectedValue(refusal));
  // The folder exists already, so the write has to succeed even though `mkdir` is refused.
  await write({ 'a.txt': 'here' });
  expect((await readZipEntry(file, 'a.txt'))?.toString()).toBe('here');
});

test.skipIf(process.platform === 'win32')(
  'the archive marks an executable file as such, for any program that unpacks it',
  async () => {
    const source = path.join(folder, 'start');
    await writeFile(source, '#!/bin/sh', { mode: 0o755 });
    await writeZip([{ kind: 'file', src: source, dest: 'start' }], file);
    const bytes = await readFile(file);
    const record = bytes.indexOf('PK\x01\x02');
    // The high byte of the field at offset 4 names the system, 3 for Unix; the mode is the upper
    // half of the four bytes at 38.
    expect(bytes[record + 5]).toBe(3);
    expect(bytes.readUInt32LE(record + 38) >>> 16).toBe(0o100755);
  },
);

test('an archive holds large files, and more files than its short fields can count', async () => {
  const source = path.join(folder, 'source');
  const bytes = Buffer.alloc(5_000_000, large);
  await writeFile(source, bytes);
  // Together with the large file these are 66,001 entries, more than the 65,535 that 16 bits can
  // count.
  const small = Array.from({ length: 66_000 }, (_, n) => {
    return { kind: 'data', data: Buffer.from(String(n)), dest: `small/${n}` } as const;
  });
  await writeZip([{ kind: 'file', src: source, dest: 'large' }, ...small], file);
  expect(await listZipEntries(file)).toHaveLength(66_001);
  const read = await readZipEntries(file, ['large', 'small/65999']);
  expect(read.get('large')!.equals(bytes)).toBe(true);
  expect(read.get('small/65999')!.toString()).toBe('65999');
});

test('reading a whole archive fails when its entries are larger than allowed', async () => {
  const entry = (dest: string) => ({ kind: 'data', data: Buffer.alloc(1000), dest }) as const;
  // The limit holds for the sum of both entries, 2 × 1000 bytes: exactly 2000 still passes, and
  // 1999 doesn't.
  await writeZip([entry('a'), entry('b')], file);
  expect((await readAllZipEntries(file, { maxBytes: 2000 })).size).toBe(2);
  await expect(readAllZipEntries(file, { maxBytes: 1999 })).rejects.toThrow('too large');
});

test('a failed write leaves neither an archive nor a part of one', async () => {
  const entries = [
    { kind: 'data', data: large, dest: 'a' } as const,
    { kind: 'file', src: path.join(folder, 'missing'), dest: 'b' } as const,
  ];
  await expect(writeZip(entries, file)).rejects.toThrow('ENOENT');
  // The whole folder has to be empty, so an unfinished file under another name would fail the test
  // as well.
  expect(await readdir(folder)).toEqual([]);
});

test('an archive that its drive may lose doesn’t take the place of a good one', async () => {
  await write({ 'a.txt': 'good' });
  const failure = await whenFlushFails('EIO', () => write({ 'a.txt': 'lost' }));
  expect(failure).toHaveProperty('code', 'EIO');
  // The old text can only still be here if the flush comes before the new archive takes the old
  // one's place.
  expect((await readZipEntry(file, 'a.txt'))?.toString()).toBe('good');
});

test.each(['file', 'memory'])(
  'single entries are read by their exact name from %s',
  async (from) => {
    await write({ 'a.txt': 'A', 'dir/b.json': '{"b":1}', dir2: 'not a folder' });
    // Turns a file with 12 bytes of content into an entry whose name ends in a slash. It then
    // counts as a folder: reading it by name gives nothing, and its size is reported as 0.
    await tamper('dir2', 'dir/');
    const source = from === 'file' ? file : await readFile(file);
    expect(await readZipEntry(source, 'dir/b.json')).toEqual(Buffer.from('{"b":1}'));
    expect(await readZipEntry(source, 'b.json')).toBeUndefined();
    expect(await readZipEntry(source, 'dir/')).toBeUndefined();
    expect([...(await readZipEntries(source, ['a.txt', 'none'])).keys()]).toEqual(['a.txt']);
    expect((await readAllZipEntries(source)).get('dir/')).toMatchObject({
      isDirectory: true,
      uncompressedSize: 0,
    });
  },
);

test.each([
  ['/etc/x', 'Refusing unsafe absolute path: /etc/x'],
  ['a\\..\\x', 'Refusing unsafe traversal segment in path: a\\..\\x'],
  ['C:/abc', 'Refusing unsafe drive or stream separator in path: C:/abc'],
  ['a/nul.', 'Refusing unsafe reserved device name in path: a/nul.'],
])('an entry named %s stops listing and unpacking', async (name, message) => {
  // A row of # as long as the bad name holds its place, because `tamper` can only swap texts of
  // equal length. It stands between two good names.
  await write({ 'good.txt': 'good', ['#'.repeat(name.length)]: 'bad', 'zz.txt': 'later' });
  await tamper('#'.repeat(name.length), name);
  await expect(listZipEntries(file)).rejects.toThrow(message);
  const target = path.join(folder, 'out');
  // The filter turns the bad name down, yet that name still stops the unpacking: names are checked
  // whether or not the filter wants them. What was unpacked before it stays on the disk.
  await expect(
    extractZip(file, target, (entry) => (entry.startsWith('g') ? entry : undefined)),
  ).rejects.toThrow(message);
  expect(await readdir(target)).toEqual(['good.txt']);
});

test('unpacking leaves out what the filter refuses, and replaces files that are there', async () => {
  await write({ 'META-INF/x': '', 'a.so': 'new' });
  await writeFile(path.join(folder, 'a.so'), 'old and longer');
  await extractZip(file, folder, (name) => (name.startsWith('META-INF/') ? undefined : name));
  expect((await readdir(folder)).sort()).toEqual(['a.so', 'a.zip']);
  expect(await readFile(path.join(folder, 'a.so'), 'utf8')).toBe('new');
});

test('who cancels waits for the entries that are being written, and for no others', async () => {
  const names = Array.from({ length: 100 }, (_, n) => `${n}.txt`);
  await write(Object.fromEntries(names.map((name) => [name, name])));
  const cancelling = new AbortController();
  const target = path.join(folder, 'out');
  // Calls 1 to 100 belong to the pass that adds up the space. Call 101 asks about `0.txt` again
  // and cancels; that one entry is still written, and no other is.
  let asked = 0;
  const unpacking = extractZip(
    file,
    target,
    (name) => {
      // Each is asked about twice: first for the space that all need.
      if (++asked > names.length) cancelling.abort();
      return name;
    },
    cancelling.signal,
  );
  await expect(unpacking).rejects.toThrow('aborted');
  expect(await readdir(target)).toEqual(['0.txt']);
});

test('the byte 0x15 in a name is "§"', async () => {
  await write({ '#a.zip': '', '#ö.zip': '' });
  // Now the second name isn't UTF-8.
  await tamper('Ã¶', '\x81\x81');
  await tamper('#', '\x15');
  // In code page 437, 0x15 is § and 0x81 is ü. The first name is valid UTF-8 and gets its §
  // nonetheless.
  const names = (await listZipEntries(file)).map(({ fileName }) => fileName);
  expect(names).toEqual(['§a.zip', '§üü.zip']);
});

test('an archive that lists the folder itself is unpacked', async () => {
  await write({ '#/': '', '#/a.txt': 'a' });
  // The names become `./` and `./a.txt`, so the first one means the target folder itself, which
  // has to be accepted.
  await tamper('#/', './');
  await extractZip(file, path.join(folder, 'out'));
  expect(await readdir(path.join(folder, 'out'))).toEqual(['a.txt']);
});

test('an archive behind a script and before other bytes is found', async () => {
  await write({ 'a.txt': 'A' });
  const bytes = await readFile(file);
  // The 10 bytes in front make every offset stored in the archive 10 too small, and the trailer
  // keeps the end record from being the last thing in the buffer.
  const wrapped = Buffer.concat([Buffer.from('#!/bin/sh\n'), bytes, Buffer.from('trailer')]);
  expect(await readZipEntry(wrapped, 'a.txt')).toEqual(Buffer.from('A'));
});

test('an archive with 64-bit sizes is read', async () => {
  const zip = new ZipFile();
  // Less than 2 MB wouldn't need 64-bit fields, so they have to be forced.
  zip.addBuffer(large, 'a.txt', { forceZip64Format: true });
  zip.end({ forceZip64Format: true, comment: '' });
  const bytes = await buffer(zip.outputStream);
  expect((await readZipEntry(bytes, 'a.txt'))?.equals(large)).toBe(true);
});

test.each([
  ['memory', 10],
  // Entries above 1 MB are unpacked straight to the disk.
  ['disk', 1_200_000],
])('an entry that unpacks to more than it says can’t fill the %s', async (_what, said) => {
  await write({ 'a.txt': large });
  const bytes = await readFile(file);
  const size = Buffer.alloc(4);
  size.writeUInt32LE(large.length);
  const small = Buffer.alloc(4);
  small.writeUInt32LE(said);
  // Each copy removes the match it was made at, so the search can start anew until no place states
  // the true size of 1,988,890 bytes.
  for (let at = bytes.indexOf(size); at >= 0; at = bytes.indexOf(size)) small.copy(bytes, at);
  await writeFile(file, bytes);
  await expect(readZipEntry(file, 'a.txt')).rejects.toMatchObject({
    code: 'ERR_BUFFER_TOO_LARGE',
  });
  const out = path.join(folder, 'out');
  await expect(extractZip(file, out)).rejects.toThrow();
  const written = await readFile(path.join(out, 'a.txt')).catch(() => '');
  expect(written.length).toBeLessThanOrEqual(said);
});

test.each([
  ['small', 'one wrong letter'],
  // Entries above 1 MB are unpacked piece by piece.
  ['large', Buffer.concat([randomBytes(1_200_000), Buffer.from('one wrong letter')])],
])('a %s entry with a wrong byte can be read, but not unpacked', async (_what, content) => {
  await write({ 'a.txt': content });
  const out = path.join(folder, 'out');
  await extractZip(file, out);
  expect(await isWholeZip(file)).toBe(true);
  // Random bytes keep the large entry from shrinking, so the text at its end stands in the archive
  // as it is, where `tamper` can find it.
  await tamper('wrong letter', 'wrong-letter');
  // Reading a single entry doesn't compare the checksum, but unpacking and `isWholeZip` do.
  expect((await readZipEntry(file, 'a.txt'))?.toString().slice(-16)).toBe('one wrong-letter');
  await expect(extractZip(file, out)).rejects.toThrow('The archive entry is damaged: a.txt');
  expect(await isWholeZip(file)).toBe(false);
});

test.each([
  ['a text', Buffer.from('hello, this is no archive at all')],
  ['an empty file', Buffer.alloc(0)],
])('%s is not an archive', async (_name, bytes) => {
  await expect(readAllZipEntries(bytes)).rejects.toThrow('This is not a ZIP archive');
});

test('a damaged directory is reported', async () => {
  await write({ 'a.txt': 'A', 'b.txt': 'B' });
  // Spoils the signature of both directory records while the end record stays, so the archive is
  // recognised but its directory can't be followed.
  await tamper('PK\x01\x02', 'PK\x01\x00');
  await expect(listZipEntries(file)).rejects.toThrow('The ZIP archive is damaged');
});

test('an archive is listed without unpacking it, and no entry is read that would fill the memory', async () => {
  await write({ 'a.json': '{"a":1}', 'huge.bin': Buffer.alloc(1000) });
  const bytes = await readFile(file);
  // The second match is the record of `huge.bin`. Its unpacked size stands at offset 24, and only
  // the directory is changed, so the sizes listed must come from there.
  const directory = bytes.indexOf('PK\x01\x02', bytes.indexOf('PK\x01\x02') + 1, 'latin1');
  const huge = 2 ** 31;
  bytes.writeUInt32LE(huge, directory + 24);
  await writeFile(file, bytes);

  expect(await listZipEntries(file)).toEqual([
    { fileName: 'a.json', isDirectory: false, uncompressedSize: 7 },
    { fileName: 'huge.bin', isDirectory: false, uncompressedSize: huge },
  ]);
  expect(await readZipEntry(file, 'a.json')).toEqual(Buffer.from('{"a":1}'));
  await expect(readZipEntry(file, 'huge.bin')).rejects.toThrow('too large');
});

test('an archive that holds more than the disk is not unpacked at all', async () => {
  const zip = new ZipFile();
  zip.addBuffer(Buffer.from('small'), 'a.txt');
  zip.addBuffer(Buffer.from('large'), 'b.txt', { forceZip64Format: true, compress: false });
  zip.end();
  const bytes = await buffer(zip.outputStream);
  // The field of 64-bit sizes in its directory, which begins with the unpacked one.
  const field = Buffer.from([1, 0, 24, 0]);
  // The last `b.txt` is the one in the directory, and the field follows behind it. Its first
  // value, 4 bytes on, becomes 2^52 bytes.
  const at = bytes.indexOf(field, bytes.lastIndexOf('b.txt'));
  bytes.writeBigUInt64LE(2n ** 52n, at + field.length);
  await writeFile(file, bytes);
  const out = path.join(folder, 'out');
  await expect(extractZip(file, out)).rejects.toMatchObject({ code: 'ENOSPC' });
  // `a.txt` would have fit, so the space for all entries is checked before the first is written.
  expect(await readdir(out)).toEqual([]);
});
