import { createRequire } from 'node:module';
import type * as koffi from 'koffi';
import { service } from '../../base/service.ts';
import type { Pointer } from './com.ts';

// Reads and writes texts in the Credential Manager, where Windows keeps the user's passwords.

const GENERIC = 1;
const UNTIL_REMOVED = 3;
const NOT_FOUND = 1168;

/** Returns null only when nothing is kept under this name. */
export function readCredential(name: string): string | null {
  const { read, free, decode, lastError } = getFunctions();
  const found: [Pointer | null] = [null];
  if (!read(name, GENERIC, 0, found)) {
    const code = lastError() as number;
    if (code === NOT_FOUND) return null;
    throw new Error(`Windows could not read the password "${name}": error ${code}`);
  }
  const { secret, size } = decode(found[0], 'Credential') as { secret: Pointer; size: number };
  const text = decode.string16(secret, size / 2);
  free(found[0]);
  return text;
}

export function writeCredential(
  name: string,
  { user, text }: { user: string; text: string },
): void {
  const { write, lastError } = getFunctions();
  const secret = Buffer.from(text, 'utf16le');
  const credential = {
    flags: 0,
    kind: GENERIC,
    name,
    comment: null,
    writtenAt: 0,
    size: secret.length,
    secret,
    persistence: UNTIL_REMOVED,
    attributeCount: 0,
    attributes: null,
    alias: null,
    user,
  };
  if (write(credential, 0)) return;
  throw new Error(`Windows could not keep the password "${name}": error ${lastError()}`);
}

/** Loads Windows' functions only on first use: every start imports this file, on all systems. */
const getFunctions = service(() => {
  const { decode, load, struct } = createRequire(import.meta.url)('koffi') as typeof koffi;
  struct('Credential', {
    flags: 'uint32_t',
    kind: 'uint32_t',
    name: 'str16',
    comment: 'str16',
    writtenAt: 'uint64_t',
    size: 'uint32_t',
    secret: 'void *',
    persistence: 'uint32_t',
    attributeCount: 'uint32_t',
    attributes: 'void *',
    alias: 'str16',
    user: 'str16',
  });
  const library = load('advapi32.dll');
  return {
    decode,
    read: library.func(
      'bool __stdcall CredReadW(str16 name, uint32_t kind, uint32_t flags, _Out_ void **credential)',
    ),
    write: library.func('bool __stdcall CredWriteW(Credential *credential, uint32_t flags)'),
    free: library.func('void __stdcall CredFree(void *credential)'),
    lastError: load('kernel32.dll').func('uint32_t __stdcall GetLastError()'),
  };
});
