import path from 'node:path';
import { platformInfo } from '../../base/platform-info.ts';
import { tryLoad } from '../../platform/win32/try-load.ts';

/** Whether Java finds what lies in a folder that is there. */
export async function isReadableName(folder: string): Promise<boolean> {
  // It would cut a class path there, and take what follows "!/" for a file in an archive.
  const isCut = folder.includes(path.delimiter);
  if (isCut || folder.split(path.sep).some((name) => name.endsWith('!'))) return false;
  if (!platformInfo.isWindows) return true;
  // There it knows only the letters of an old code page.
  const codePage = await tryLoad(import('../../platform/win32/code-page.ts'));
  return codePage?.hasReadableName(folder) ?? true;
}
