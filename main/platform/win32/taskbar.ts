import koffi from 'koffi';
import { createLogger } from '../../base/log.ts';
import type { JumpListTask } from '../platform.ts';
import { askMethod, callMethod, check, createObject, guid, release, type Pointer } from './com.ts';
import {
  APPLICATION_ID,
  PROPERTY_STORE,
  setProperties,
  START_COMMAND,
  START_ICON,
  START_NAME,
  TITLE,
} from './properties.ts';
import { commandLine, createLink, I_SHELL_LINK } from './shortcut.ts';

const log = createLogger('Windows/Taskbar');

/** What the taskbar needs to show this program instead of the browser that draws its windows. */
export interface ProgramIdentity {
  appId: string;
  name: string;
  executable: { file: string; args: string[] };
  iconFile: string | undefined;
}

const user = koffi.load('user32.dll');
const shell = koffi.load('shell32.dll');
koffi.proto('bool __stdcall OnWindow(void *window, intptr_t unused)');
const enumWindows = user.func('bool __stdcall EnumWindows(OnWindow *visit, intptr_t unused)');
const getProcess = user.func(
  'uint32_t __stdcall GetWindowThreadProcessId(void *window, _Out_ uint32_t *process)',
);
const isVisible = user.func('bool __stdcall IsWindowVisible(void *window)');
const propertiesOf = shell.func(
  'int __stdcall SHGetPropertyStoreForWindow(void *window, void *id, _Out_ void **store)',
);
const setOwnId = shell.func('int __stdcall SetCurrentProcessExplicitAppUserModelID(str16 id)');
const setRegistryValue = koffi
  .load('advapi32.dll')
  .func(
    'int __stdcall RegSetKeyValueW(uintptr_t root, str16 key, str16 name, uint32_t type, str16 text, uint32_t size)',
  );

const CURRENT_USER = 0x80000001;
const TEXT = 1;

/** The visible windows of a process, the foremost first. */
export function windowsOf(processId: number): Pointer[] {
  const found: Pointer[] = [];
  enumWindows((window: Pointer) => {
    const owner = [0];
    getProcess(window, owner);
    if (owner[0] === processId && isVisible(window)) found.push(window);
    return true;
  }, 0);
  return found;
}

/** Makes Windows show this process's notices under the program's name, with this picture. */
export function identifyProcess({ appId, name }: ProgramIdentity, pictureFile: string): void {
  const key = `Software\\Classes\\AppUserModelId\\${appId}`;
  const describe = (value: string, text: string): unknown =>
    setRegistryValue(CURRENT_USER, key, value, TEXT, text, 2 * (text.length + 1));
  describe('DisplayName', name);
  describe('IconUri', pictureFile);
  check('SetCurrentProcessExplicitAppUserModelID', setOwnId(appId) as number);
}

/** Makes a window's taskbar button show and start the program, not the browser. */
export function identifyWindow(window: Pointer, identity: ProgramIdentity): void {
  const { appId, name, executable, iconFile } = identity;
  const store: [Pointer | null] = [null];
  check('SHGetPropertyStoreForWindow', propertiesOf(window, guid(PROPERTY_STORE), store) as number);
  setProperties(store[0]!, [
    [START_COMMAND, commandLine([executable.file, ...executable.args])],
    [START_NAME, name],
    ...(iconFile ? [[START_ICON, `${iconFile},0`] as [Buffer, string]] : []),
    // This must be set last: it makes the taskbar read the others.
    [APPLICATION_ID, appId],
  ]);
  release(store[0]!);
}

const TASKBAR_LIST = '56FDF344-FD6D-11D0-958A-006097C9A090';
const I_TASKBAR_LIST_3 = 'EA1AFB91-9E28-4B86-90E9-9E9F8A5EEFAF';
// The place of each method in its object's table of methods, for `callMethod`.
const TASKBAR = { HrInit: 3, SetProgressValue: 9, SetProgressState: 10 };

const NO_PROGRESS = 0;
const PROGRESS_STEPS = 1000;

let taskbar: Pointer | undefined;

/** `fraction` is 0 to 1; -1 removes the progress. */
export function showProgress(window: Pointer, fraction: number): void {
  if (taskbar === undefined) {
    taskbar = createObject(TASKBAR_LIST, I_TASKBAR_LIST_3);
    callMethod(taskbar, TASKBAR.HrInit);
  }
  if (fraction < 0) {
    callMethod(taskbar, TASKBAR.SetProgressState, 'void *, int', window, NO_PROGRESS);
    return;
  }
  const types = 'void *, uint64_t, uint64_t';
  const done = Math.round(Math.min(fraction, 1) * PROGRESS_STEPS);
  callMethod(taskbar, TASKBAR.SetProgressValue, types, window, done, PROGRESS_STEPS);
}

const DESTINATION_LIST = '77F10CF0-3DB5-4966-B520-B7C54FD35ED6';
const I_CUSTOM_DESTINATION_LIST = '6332DEBF-87B5-4670-90C0-5E57B408A49E';
const OBJECT_COLLECTION = '2D3468C1-36A7-43B6-AC24-D3F02FD9607A';
const I_OBJECT_COLLECTION = '5632B1A4-E38A-400A-928A-D4CD63230295';
const I_OBJECT_ARRAY = '92CA9DCD-5622-4BBA-A805-5E9F541BD8C9';
// The place of each method in its object's table of methods, for `callMethod`.
const LIST = { SetAppID: 3, BeginList: 4, AppendCategory: 5, CommitList: 8, DeleteList: 10 };
const ARRAY = { GetCount: 3, GetAt: 4 };
const COLLECTION = { AddObject: 5 };
const LINK = { GetArguments: 10 };

const MAX_ARGUMENTS = 1024;

/** The list that a right click on the taskbar button opens. Without tasks it is removed. */
export function setJumpList(
  { appId, executable }: ProgramIdentity,
  category: string,
  tasks: JumpListTask[],
): void {
  const list = createObject(DESTINATION_LIST, I_CUSTOM_DESTINATION_LIST);
  try {
    callMethod(list, LIST.SetAppID, 'str16', appId);
    const types = '_Out_ uint32_t *, void *';
    const removed = askMethod(list, LIST.BeginList, types, [0], guid(I_OBJECT_ARRAY));
    // If the player has removed an entry, Windows refuses a category that contains that entry.
    const unwanted = argumentsOfAll(removed);
    release(removed);
    const links = createObject(OBJECT_COLLECTION, I_OBJECT_COLLECTION);
    let count = 0;
    for (const { title, description, args, iconFile } of tasks) {
      const all = [...executable.args, ...args];
      if (unwanted.includes(commandLine(all))) continue;
      // An entry without a title is refused.
      const properties: [Buffer, string][] = [[TITLE, title]];
      const link = createLink({
        target: executable.file,
        args: all,
        description,
        iconFile,
        properties,
      });
      callMethod(links, COLLECTION.AddObject, 'void *', link);
      release(link);
      count++;
    }
    if (count > 0) callMethod(list, LIST.AppendCategory, 'str16, void *', category, links);
    callMethod(list, LIST.CommitList);
    release(links);
  } finally {
    release(list);
  }
}

function argumentsOfAll(links: Pointer): string[] {
  const count = [0];
  callMethod(links, ARRAY.GetCount, '_Out_ uint32_t *', count);
  return Array.from({ length: count[0]! }, (_, at) => {
    const text = Buffer.alloc(2 * MAX_ARGUMENTS);
    try {
      const link = askMethod(links, ARRAY.GetAt, 'uint32_t, void *', at, guid(I_SHELL_LINK));
      callMethod(link, LINK.GetArguments, 'void *, int', text, MAX_ARGUMENTS);
      release(link);
    } catch (error) {
      log.debug('An entry of the jump list is of another kind:', error);
    }
    return text.toString('utf16le').split('\0', 1)[0]!;
  });
}
