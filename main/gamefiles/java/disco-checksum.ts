/*
 * Picks the checksum that a Java archive must match after its download. The catalogue's own value
 * becomes the fallback; if the catalogue also gives the address of a checksum file, that file is
 * fetched and searched for the archive's line. Both values pass through the same conversion, which
 * tells the algorithm by the length. A failed fetch or a file without a match leaves the fallback,
 * so the result is undefined only when neither source gave a usable hash.
 */
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { fetchText } from '../../base/network/fetch-with-retry.ts';

const log = createLogger('Disco');

export interface Checksum {
  /** Lower-case hexadecimal. */
  checksum: string;
  checksumType: 'sha1' | 'sha256' | 'sha512';
  checksumSource: 'vendor' | 'disco';
}

/** By the number of hexadecimal digits. */
const TYPES: Record<number, Checksum['checksumType']> = { 40: 'sha1', 64: 'sha256', 128: 'sha512' };

/** The vendor's own checksum counts more than the catalogue's copy of it. */
export async function chooseChecksum(
  filename: string,
  info: { checksum?: string; checksum_uri?: string },
): Promise<Checksum | undefined> {
  const listed = toChecksum(info.checksum?.trim() ?? '', 'disco');
  if (!info.checksum_uri) return listed;
  try {
    const published = findChecksum(await fetchText(info.checksum_uri), filename);
    if (published && listed && published.checksum !== listed.checksum) {
      log.warn(
        `Disco checksum for ${filename} disagrees with the vendor file, using the vendor one`,
      );
    }
    return published ?? listed;
  } catch (error) {
    log.warn(`Failed to fetch published checksum for ${filename}:`, errorMessage(error));
    return listed;
  }
}

/** Each line has a hash and, often, the name of the file that it belongs to. */
function findChecksum(text: string, filename: string): Checksum | undefined {
  for (const line of text.split('\n')) {
    const [hash = '', name] = line.trim().split(/\s+/);
    // A line without a name is accepted for the archive, since some checksum files hold nothing
    // but the hash. Tools such as sha256sum put "*" before a name in binary mode: "*jdk.zip" has
    // to match "jdk.zip".
    if (name && name.replace(/^\*/, '') !== filename) continue;
    const checksum = toChecksum(hash, 'vendor');
    if (checksum) return checksum;
  }
  return undefined;
}

function toChecksum(text: string, source: Checksum['checksumSource']): Checksum | undefined {
  // Text of another length, such as an MD5 hash with its 32 digits, finds no type and counts as no
  // checksum.
  const type = TYPES[text.length];
  if (!type || !/^[0-9a-f]+$/i.test(text)) return undefined;
  // One letter case for both sources keeps the comparison in `chooseChecksum` from warning about
  // hashes that differ only in case.
  return { checksum: text.toLowerCase(), checksumType: type, checksumSource: source };
}
