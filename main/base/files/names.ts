const RESERVED_WINDOWS_NAME = /^(con|prn|aux|nul|com\d|lpt\d)$/i;

/**
 * Whether an id or name is safe as the name of a file or folder: it has only letters, digits,
 * "_", "." and "-", and isn't made only of dots.
 */
export function isSafeName(name: string): boolean {
  return /^[A-Za-z0-9_.-]+$/.test(name) && !/^\.+$/.test(name);
}

/**
 * Whether a version of the game and its folder may have this name, such as "1.14 Pre-Release 5",
 * "fabric-loader-0.4.8+build.159-1.14" or "[1.8.9] Ann's Client (PvP)".
 */
export function isVersionName(name: string): boolean {
  return /^[\w.+&'()[\]-]+(?: [\w.+&'()[\]-]+)*$/.test(name) && !name.endsWith('.');
}

/** Whether a text is a single name and not a path. Some systems may still refuse it. */
export function isPlainName(name: unknown): name is string {
  return typeof name === 'string' && name.trim() !== '' && !/^\.{1,2}$|[/\\]/.test(name);
}

/** Windows keeps names such as "CON" and "aux.txt" for devices. */
export function isReservedWindowsName(name: string): boolean {
  return RESERVED_WINDOWS_NAME.test(name.split('.', 1)[0]!);
}

/** A name that every system accepts, as close to the given one as it can be. */
export function sanitizeFileName(name: string, fallback: string): string {
  const clean = name
    // oxlint-disable-next-line no-control-regex -- they are what is taken out
    .replace(/[\u0000-\u001f<>:"/\\|?*]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  return clean === '' || isReservedWindowsName(clean) ? fallback : clean;
}
