import { createHash } from 'node:crypto';

export function stripUuidDashes(uuid: string): string {
  return uuid.replaceAll('-', '');
}

/** Removes dashes and upper case, so that ids from different services can be compared. */
export function normalizeUuid(uuid: string): string {
  return stripUuidDashes(uuid).toLowerCase();
}

/** The id that the game gives a player without an account. It depends on the name's letter case. */
export function offlinePlayerUuid(name: string): string {
  const bytes = createHash('md5').update(`OfflinePlayer:${name}`).digest();
  bytes[6] = (bytes[6]! & 0x0f) | 0x30;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  return bytes.toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');
}
