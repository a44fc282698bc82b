import koffi from 'koffi';

const kernel = koffi.load('kernel32.dll');
const getCodePage = kernel.func('uint32_t __stdcall GetACP()');
const toBytes = kernel.func(
  'int __stdcall WideCharToMultiByte(uint32_t page, uint32_t flags, str16 text, int length, _Out_ void *bytes, int size, void *unknown, _Out_ int *isLossy)',
);
const getShortPathName = kernel.func(
  'uint32_t __stdcall GetShortPathNameW(str16 path, _Out_ void *name, uint32_t length)',
);

const UTF_8 = 65001;
/** Without this, Windows writes a similar letter if the code page lacks the right one. */
const NO_SIMILAR_LETTERS = 0x400;
const MAX_PATH_LENGTH = 32_768;

/** The bytes of a text for programs that know no Unicode; undefined when letters would be lost. */
export function toCodePage(text: string): Buffer | undefined {
  if (getCodePage() === UTF_8) return Buffer.from(text);
  const bytes = Buffer.alloc(2 * text.length + 1);
  const isLossy = [0];
  const { length } = text;
  const size = toBytes(0, NO_SIMILAR_LETTERS, text, length, bytes, bytes.length, null, isLossy);
  return isLossy[0] === 0 ? bytes.subarray(0, size as number) : undefined;
}

/** The short path of a file or folder, or its own path where the drive keeps no short names. */
export function shortPath(path: string): string {
  const name = Buffer.alloc(2 * MAX_PATH_LENGTH);
  const length = getShortPathName(path, name, MAX_PATH_LENGTH) as number;
  return length === 0 ? path : name.toString('utf16le', 0, 2 * length);
}
