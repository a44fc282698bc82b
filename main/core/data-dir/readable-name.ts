import path from 'node:path';
import { platformInfo } from '../../base/platform-info.ts';
import { tryLoad } from '../../platform/win32/try-load.ts';

/** Whether Java can run in a folder of this name, and read files there. */
export async function isReadableName(folder: string): Promise<boolean> {
  // Java cuts a class path at each delimiter, and takes what follows "!/" for a file in an archive.
  const isCut = folder.includes(path.delimiter);
  if (isCut || folder.split(path.sep).some((name) => name.endsWith('!'))) return false;
  // On Linux and macOS, Java misreads an emoji, and any other character above U+FFFF.
  if (!platformInfo.isWindows) return !/[\u{10000}-\u{10ffff}]/u.test(folder);
  // On Windows, Java knows only the letters of an old code page. A short name would help it to read
  // files, but not to run: it looks up the true names of its own libraries.
  const codePage = await tryLoad(import('../../platform/win32/code-page.ts'));
  return !codePage || codePage.toCodePage(folder) !== undefined;
}
