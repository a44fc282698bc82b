import koffi from 'koffi';
import { patternsOf, type FileDialogRequest } from '../file-dialogs.ts';
import {
  askMethod,
  callMethod,
  createObject,
  guid,
  release,
  WindowsError,
  type Pointer,
} from './com.ts';
import { openSharpWindows } from './sharp-windows.ts';

// Shows the system's own dialog for files. It blocks, so it runs in a process of its own. The request
// is its argument; it prints the chosen paths as JSON.

const OPEN_DIALOG = 'DC1C5A9C-E88A-4DDE-A5A1-60F82A20AEF7';
const I_OPEN_DIALOG = 'D57C7288-D4AD-4768-BE02-9D969532D960';
const SAVE_DIALOG = 'C0B4E2F3-BA21-4773-8DBA-335EC946EB8B';
const I_SAVE_DIALOG = '84BCCD23-5FDE-4CDB-AEA4-AF64B83D78AB';
const I_SHELL_ITEM = '43826D1E-E718-42EE-BC55-A1E261C37BFE';

// The place of each method in its object's table of methods, for `callMethod`.
const DIALOG = {
  Show: 3,
  SetFileTypes: 4,
  SetOptions: 9,
  GetOptions: 10,
  SetFolder: 12,
  SetFileName: 15,
  SetTitle: 17,
  GetResult: 20,
  SetDefaultExtension: 22,
  GetResults: 27,
};
const LIST = { GetCount: 7, GetItemAt: 8 };
const ITEM = { GetDisplayName: 5 };

const PICK_FOLDERS = 0x20;
const ONLY_REAL_FILES = 0x40;
const SEVERAL = 0x200;
const PATH_OF_FILE = 0x80058000;
const CANCELLED = 0x800704c7;

const itemFromPath = koffi
  .load('shell32.dll')
  .func(
    'int __stdcall SHCreateItemFromParsingName(str16 path, void *context, void *id, _Out_ void **item)',
  );
koffi.struct('FilterSpec', { name: 'str16', patterns: 'str16' });

function showDialog(request: FileDialogRequest, owner: Pointer | null): string[] {
  const { kind, title, folder, name, filters, multiple } = request;
  const dialog =
    kind === 'save'
      ? createObject(SAVE_DIALOG, I_SAVE_DIALOG)
      : createObject(OPEN_DIALOG, I_OPEN_DIALOG);
  const options = [0];
  callMethod(dialog, DIALOG.GetOptions, '_Out_ uint32_t *', options);
  const more = ONLY_REAL_FILES | (kind === 'folder' ? PICK_FOLDERS : 0) | (multiple ? SEVERAL : 0);
  callMethod(dialog, DIALOG.SetOptions, 'uint32_t', options[0]! | more);
  callMethod(dialog, DIALOG.SetTitle, 'str16', title);
  if (kind !== 'folder' && filters.length > 0) {
    const specs = filters.map((filter) => ({
      name: filter.name,
      patterns: patternsOf(filter).join(';'),
    }));
    callMethod(dialog, DIALOG.SetFileTypes, 'uint32_t, FilterSpec *', specs.length, specs);
    // Windows adds this ending to a name that the user types without one.
    const [ending] = filters[0]!.extensions;
    if (ending && ending !== '*') callMethod(dialog, DIALOG.SetDefaultExtension, 'str16', ending);
  }
  if (name) callMethod(dialog, DIALOG.SetFileName, 'str16', name);
  const item: [Pointer | null] = [null];
  if (folder && itemFromPath(folder, null, guid(I_SHELL_ITEM), item) === 0) {
    callMethod(dialog, DIALOG.SetFolder, 'void *', item[0]);
  }
  try {
    callMethod(dialog, DIALOG.Show, 'void *', owner);
  } catch (error) {
    if (error instanceof WindowsError && error.code === CANCELLED) return [];
    throw error;
  }
  if (kind === 'save') return [pathOf(askMethod(dialog, DIALOG.GetResult, ''))];
  const chosen = askMethod(dialog, DIALOG.GetResults, '');
  const count = [0];
  callMethod(chosen, LIST.GetCount, '_Out_ uint32_t *', count);
  const paths = Array.from({ length: count[0]! }, (_, at) =>
    pathOf(askMethod(chosen, LIST.GetItemAt, 'uint32_t', at)),
  );
  release(chosen, dialog);
  return paths;
}

function pathOf(item: Pointer): string {
  return koffi.decode.string16(askMethod(item, ITEM.GetDisplayName, 'uint32_t', PATH_OF_FILE));
}

const { owner, ...request } = JSON.parse(process.argv[2]!) as FileDialogRequest & {
  owner?: string;
};
openSharpWindows();
const paths = showDialog(request, owner === undefined ? null : BigInt(owner));
process.stdout.write(JSON.stringify(paths));
