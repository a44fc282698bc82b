import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { NAME_SOURCES, ownProgramFile } from '../../base/own-programs.ts';
import type { ShowFileDialog } from '../file-dialogs.ts';
import type { TaskbarButtons } from './taskbar-buttons.ts';

/** Each dialog opens in front of the program's foremost window. */
export function windowsFileDialogs(
  browser: Pick<TaskbarButtons, 'windows' | 'enable'>,
): ShowFileDialog {
  return async (request) => {
    const [owner] = await browser.windows();
    const dialog = spawn(
      process.execPath,
      [
        '--disable-warning=ExperimentalWarning',
        NAME_SOURCES,
        ownProgramFile('file-dialog-process'),
        JSON.stringify({ ...request, owner: owner?.toString() }),
      ],
      // `detached` avoids a console window. `windowsHide` would also hide the dialog.
      { detached: true, stdio: ['ignore', 'pipe', 'pipe'] },
    );
    const [paths, failure, [code]] = await Promise.all([
      text(dialog.stdout),
      text(dialog.stderr),
      once(dialog, 'close'),
    ]);
    // Other programs add their own parts to the dialog. These may crash it, also after its answer.
    if (paths !== '') return JSON.parse(paths) as string[];
    // While the dialog is open, its owner takes no clicks. Only the dialog itself would change that.
    if (owner !== undefined) await browser.enable(owner);
    throw new Error(`The dialog for files ended with code ${code}: ${failure}`);
  };
}
