/*
 * Asks the user for files or a folder through the first dialog that works: the desktop portal over
 * D-Bus, then `zenity`, then `kdialog`. The same request is translated for each of them, and each
 * result ends up as a list of paths, empty when nothing was chosen. A failing portal only leads to
 * the next choice, while a missing program is told apart from a cancelled dialog, so that
 * cancelling doesn't open a second one.
 */
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { patternsOf, type FileDialogRequest, type ShowFileDialog } from '../file-dialogs.ts';
import { Variant } from './dbus-wire.ts';
import type { DBus } from './dbus.ts';

const log = createLogger('Dialogs');

const PORTAL = {
  destination: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.FileChooser',
} as const;

/** Shows the desktop's own dialog, or that of `zenity` or `kdialog` if the desktop has none. */
export function linuxFileDialogs(bus: DBus | undefined): ShowFileDialog {
  return async (request) => {
    if (bus) {
      try {
        // The `await` matters: without it, a rejected request would leave this block uncaught and
        // the programs below would never be tried.
        return await askPortal(bus, request);
      } catch (error) {
        log.debug('No dialog of the desktop:', errorMessage(error));
      }
    }
    // Only `undefined`, for a program that isn't installed, moves on to `kdialog`. A cancelled
    // dialog gives an empty list, which `??` keeps.
    return (await run('zenity', zenityArguments(request))) ?? (await askKde(request));
  };
}

async function askPortal(bus: DBus, request: FileDialogRequest): Promise<string[]> {
  const { kind, title, folder, name, filters, multiple } = request;
  // The token becomes the last part of an object path, where D-Bus allows no hyphens.
  const token = `tarnwick${randomUUID().replaceAll('-', '')}`;
  // The portal derives the request's path from the caller's bus name: ":1.42" becomes "1_42". It
  // must match exactly, or the answer is never heard.
  const sender = bus.name.slice(1).replaceAll('.', '_');
  const answered = Promise.withResolvers<unknown[]>();
  // The answer comes as a signal, so the program must listen for it before it asks.
  const stop = await bus.onSignal(
    {
      path: `${PORTAL.path}/request/${sender}/${token}`,
      interface: 'org.freedesktop.portal.Request',
      member: 'Response',
    },
    answered.resolve,
  );
  const options: Record<string, Variant> = {
    handle_token: new Variant('s', token),
    filters: new Variant(
      'a(sa(us))',
      filters.map((filter) => [filter.name, patternsOf(filter).map((pattern) => [0, pattern])]),
    ),
  };
  if (kind === 'folder') options.directory = new Variant('b', true);
  if (multiple) options.multiple = new Variant('b', true);
  // The portal takes the folder as bytes that end with a zero, not as a string.
  if (folder) options.current_folder = new Variant('ay', Buffer.from(`${folder}\0`));
  if (name && kind === 'save') options.current_name = new Variant('s', name);
  try {
    await bus.call({
      ...PORTAL,
      member: kind === 'save' ? 'SaveFile' : 'OpenFile',
      signature: 'ssa{sv}',
      args: ['', title, options],
    });
    // The response code in front is passed over. Results without `uris` count as nothing chosen.
    const [, results] = await answered.promise;
    const { uris = [] } = results as { uris?: string[] };
    return uris.map((uri) => fileURLToPath(uri));
  } finally {
    // Also runs when the call fails, so no listener is left behind once another dialog takes over.
    stop();
  }
}

function zenityArguments(request: FileDialogRequest): string[] {
  const { kind, title, folder, name, filters, multiple } = request;
  // One path per line is what `run` expects when it splits the output.
  const args = ['--file-selection', `--title=${title}`, '--separator=\n'];
  if (kind === 'folder') args.push('--directory');
  if (kind === 'save') args.push('--save', '--confirm-overwrite');
  if (multiple) args.push('--multiple');
  // Without a name, the path ends in a slash, so that the dialog opens inside the folder:
  // "/home/a" becomes "/home/a/". With the name "b.zip" it is "/home/a/b.zip".
  if (folder || name) args.push(`--filename=${path.join(folder ?? '', name ?? '/')}`);
  for (const filter of filters) {
    args.push(`--file-filter=${filter.name} | ${patternsOf(filter).join(' ')}`);
  }
  return args;
}

async function askKde(request: FileDialogRequest): Promise<string[]> {
  const { kind, title, folder, name, filters, multiple } = request;
  const command = {
    files: '--getopenfilename',
    folder: '--getexistingdirectory',
    save: '--getsavefilename',
  }[kind];
  const args = ['--title', title, command, path.join(folder ?? '.', name ?? '')];
  if (kind !== 'folder' && filters.length > 0) {
    args.push(
      filters.map((filter) => `${filter.name} (${patternsOf(filter).join(' ')})`).join('|'),
    );
  }
  // Prints each chosen file on its own line, as `run` needs it.
  if (multiple) args.push('--multiple', '--separate-output');
  const chosen = await run('kdialog', args);
  // An empty list is truthy, so a cancelled dialog passes; only a `kdialog` that isn't installed
  // ends here, after `zenity` was missing too.
  if (!chosen) throw new Error('Install "zenity" to choose files');
  return chosen;
}

/** The lines that the program printed; undefined when it isn't installed. */
function run(command: string, args: string[]): Promise<string[] | undefined> {
  return new Promise((resolve) => {
    execFile(command, args, (error, output) => {
      // Other errors include the exit code of a cancelled dialog, so they give an empty list
      // instead of a failure.
      if (errorCode(error) === 'ENOENT') resolve(undefined);
      else resolve(error ? [] : output.split('\n').filter((line) => line !== ''));
    });
  });
}
