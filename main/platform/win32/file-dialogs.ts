import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { NAME_SOURCES, ownProgramFile } from '../../base/own-programs.ts';
import type { ShowFileDialog } from '../file-dialogs.ts';

/** `ownerWindow` answers the window that waits for the dialog, which else could open behind it. */
export function windowsFileDialogs(ownerWindow: () => Promise<bigint | undefined>): ShowFileDialog {
  return async (request) => {
    const owner = (await ownerWindow())?.toString();
    const { stdout } = await promisify(execFile)(
      process.execPath,
      [
        '--disable-warning=ExperimentalWarning',
        NAME_SOURCES,
        ownProgramFile('file-dialog-process'),
        JSON.stringify({ ...request, owner }),
      ],
      { windowsHide: true },
    );
    return JSON.parse(stdout) as string[];
  };
}
