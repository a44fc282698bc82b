import koffi from 'koffi';

const getFolder = koffi
  .load('shell32.dll')
  .func(
    'int __stdcall SHGetFolderPathW(void *window, int folder, void *user, uint32_t flags, void *path)',
  );

const DESKTOP = 0x10;
const MAX_PATH = 260;

/** Returns the path of the desktop's folder, which the player or OneDrive may have moved. */
export function windowsDesktopFolder(): string | undefined {
  const path = Buffer.alloc(2 * MAX_PATH);
  const result = getFolder(null, DESKTOP, null, 0, path) as number;
  return result === 0 ? path.toString('utf16le').split('\0', 1)[0] : undefined;
}
