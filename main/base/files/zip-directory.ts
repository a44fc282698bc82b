import { toForwardSlashes } from './safe-paths.ts';
import {
  DIRECTORY_RECORD,
  DIRECTORY_RECORD_BYTES,
  END,
  END_64,
  END_64_BYTES,
  END_BYTES,
  LOCATOR_64,
  LOCATOR_64_BYTES,
  SEE_64_BIT,
} from './zip-format.ts';

/** Where the bytes of an archive come from: a file, memory or a server. */
export interface ByteSource {
  readonly size: number;
  /** Returns fewer bytes only at the end. */
  read(position: number, length: number): Promise<Buffer>;
}

/** One line of an archive's directory. */
export interface ZipRecord {
  storedName: string;
  /** `storedName` with "/" between folders, and without "." and empty parts. */
  name: string;
  isDirectory: boolean;
  isEncrypted: boolean;
  method: number;
  /** The CRC-32 of the unpacked bytes. */
  crc: number;
  compressedSize: number;
  uncompressedSize: number;
  /** Where the entry's own header begins; its data follows. */
  headerStart: number;
}

export class NoArchiveError extends Error {
  override name = 'NoArchiveError';

  constructor() {
    super('This is not a ZIP archive');
  }
}

const END_MARK = Buffer.alloc(4);
END_MARK.writeUInt32LE(END);
const LONGEST_COMMENT = 0xffff;

/**
 * Reads the list of all entries in a ZIP archive, but not their content. Bytes before the archive
 * are skipped, as Java does: some installers put a script there.
 */
export async function readZipDirectory(source: ByteSource): Promise<ZipRecord[]> {
  const { size, start, end } = await findDirectory(source);
  let shift = end - size - start;
  let bytes = await source.read(end - size, size);
  if (size > 0 && !beginsWithRecord(bytes)) {
    // Something stands between the directory and its end record.
    shift = 0;
    bytes = await source.read(start, size);
  }
  return parseRecords(bytes, shift);
}

interface DirectoryPlace {
  size: number;
  start: number;
  /** Where the record that closes the directory begins. */
  end: number;
}

async function findDirectory(source: ByteSource): Promise<DirectoryPlace> {
  const tailStart = Math.max(0, source.size - END_BYTES - LONGEST_COMMENT);
  const tail = await source.read(tailStart, source.size - tailStart);
  let at = tail.lastIndexOf(END_MARK, tail.length - END_BYTES);
  while (at > 0 && at + END_BYTES + tail.readUInt16LE(at + 20) > tail.length) {
    at = tail.lastIndexOf(END_MARK, at - 1);
  }
  if (at < 0 || tail.length < END_BYTES) throw new NoArchiveError();

  const place = {
    size: tail.readUInt32LE(at + 12),
    start: tail.readUInt32LE(at + 16),
    end: tailStart + at,
  };
  const needs64Bit =
    tail.readUInt16LE(at + 10) === SEE_64_BIT.short ||
    place.size === SEE_64_BIT.long ||
    place.start === SEE_64_BIT.long;
  const locator = at - LOCATOR_64_BYTES;
  if (needs64Bit && locator >= 0 && tail.readUInt32LE(locator) === LOCATOR_64) {
    return readEnd64(source, Number(tail.readBigUInt64LE(locator + 8)));
  }
  return checked(place, source);
}

async function readEnd64(source: ByteSource, end: number): Promise<DirectoryPlace> {
  const record = end + END_64_BYTES <= source.size ? await source.read(end, END_64_BYTES) : null;
  if (record?.readUInt32LE(0) !== END_64) throw damaged();
  const size = Number(record.readBigUInt64LE(40));
  const start = Number(record.readBigUInt64LE(48));
  return checked({ size, start, end }, source);
}

/** Fails if the directory can't fit into the file: a false size could take up all memory. */
function checked(place: DirectoryPlace, source: ByteSource): DirectoryPlace {
  if (place.size > place.end || place.start + place.size > source.size) throw damaged();
  return place;
}

function parseRecords(bytes: Buffer, shift: number): ZipRecord[] {
  const records: ZipRecord[] = [];
  for (let at = 0; at < bytes.length;) {
    if (!beginsWithRecord(bytes, at)) throw damaged();
    const nameStart = at + DIRECTORY_RECORD_BYTES;
    const extraStart = nameStart + bytes.readUInt16LE(at + 28);
    const commentStart = extraStart + bytes.readUInt16LE(at + 30);
    const next = commentStart + bytes.readUInt16LE(at + 32);
    if (next > bytes.length) throw damaged();

    const storedName = decodeName(bytes.subarray(nameStart, extraStart));
    const name = toForwardSlashes(storedName);
    const [uncompressedSize, compressedSize, headerStart] = resolve64Bit(
      [bytes.readUInt32LE(at + 24), bytes.readUInt32LE(at + 20), bytes.readUInt32LE(at + 42)],
      bytes.subarray(extraStart, commentStart),
    );
    records.push({
      storedName,
      name,
      isDirectory: name.endsWith('/'),
      isEncrypted: (bytes.readUInt16LE(at + 8) & 1) === 1,
      method: bytes.readUInt16LE(at + 10),
      crc: bytes.readUInt32LE(at + 16),
      compressedSize,
      uncompressedSize,
      headerStart: headerStart + shift,
    });
    at = next;
  }
  return records;
}

function beginsWithRecord(bytes: Buffer, at = 0): boolean {
  return at + DIRECTORY_RECORD_BYTES <= bytes.length && bytes.readUInt32LE(at) === DIRECTORY_RECORD;
}

type Places = [uncompressedSize: number, compressedSize: number, headerStart: number];

/** Values that don't fit into 32 bits stand in an extra field, in the order of `Places`. */
function resolve64Bit(values: Places, extra: Buffer): Places {
  if (!values.includes(SEE_64_BIT.long)) return values;
  for (let at = 0; at + 4 <= extra.length; at += 4 + extra.readUInt16LE(at + 2)) {
    if (extra.readUInt16LE(at) !== 1) continue;
    let field = at + 4;
    return values.map((value) => {
      if (value !== SEE_64_BIT.long) return value;
      if (field + 8 > extra.length) throw damaged();
      field += 8;
      return Number(extra.readBigUInt64LE(field - 8));
    }) as Places;
  }
  return values;
}

/** The upper half of the character set of old archives. */
const CP437 =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀' +
  'αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0';

/**
 * Many programs store UTF-8 without declaring it. Only names that aren't UTF-8 are in CP437. But some
 * store "§", which colours the names of resource packs, as CP437's byte for it in any case.
 */
function decodeName(bytes: Buffer): string {
  const text = bytes.toString('utf8');
  const name = text.includes('\ufffd')
    ? Array.from(bytes, (byte) =>
        byte < 0x80 ? String.fromCharCode(byte) : CP437[byte - 0x80]!,
      ).join('')
    : text;
  return name.replaceAll('\x15', '§');
}

function damaged(): Error {
  return new Error('The ZIP archive is damaged');
}
