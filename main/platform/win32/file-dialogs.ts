import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { NAME_SOURCES, ownProgramFile } from '../../base/own-programs.ts';
import type { ShowFileDialog } from '../file-dialogs.ts';

/** Each dialog opens in front of the window that `ownerWindow` returns. */
export function windowsFileDialogs(ownerWindow: () => Promise<bigint | undefined>): ShowFileDialog {
  return async (request) => {
    const owner = (await ownerWindow())?.toString();
    const dialog = spawn(
      process.execPath,
      [
        '--disable-warning=ExperimentalWarning',
        NAME_SOURCES,
        ownProgramFile('file-dialog-process'),
        JSON.stringify({ ...request, owner }),
      ],
      // `detached` avoids a console window. `windowsHide` would also hide the dialog.
      { detached: true, stdio: ['ignore', 'pipe', 'pipe'] },
    );
    const [paths, failure, [code]] = await Promise.all([
      text(dialog.stdout),
      text(dialog.stderr),
      once(dialog, 'close'),
    ]);
    if (code !== 0) throw new Error(`The dialog for files ended with code ${code}: ${failure}`);
    return JSON.parse(paths) as string[];
  };
}
