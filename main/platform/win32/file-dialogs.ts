import { execFile } from 'node:child_process';
import path from 'node:path';
import { promisify } from 'node:util';
import type { ShowFileDialog } from '../file-dialogs.ts';

const PROGRAM = path.join(import.meta.dirname, 'file-dialog-process.ts');

/** `ownerWindow` answers the window that waits for the dialog, which else could open behind it. */
export function windowsFileDialogs(ownerWindow: () => Promise<bigint | undefined>): ShowFileDialog {
  return async (request) => {
    const owner = (await ownerWindow())?.toString();
    const { stdout } = await promisify(execFile)(process.execPath, [
      '--disable-warning=ExperimentalWarning',
      PROGRAM,
      JSON.stringify({ ...request, owner }),
    ]);
    return JSON.parse(stdout) as string[];
  };
}
