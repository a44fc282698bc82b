import path from 'node:path';
import { Worker } from 'node:worker_threads';

/** What runs in a process or a thread of its own, each with its source below `main/`. */
export const OWN_PROGRAMS = {
  'copy-worker': 'base/files/copy-worker.ts',
  'file-dialog-process': 'platform/win32/file-dialog-process.ts',
  'handed-command': 'instances/launch/handed-command.ts',
  'message-process': 'platform/win32/message-process.ts',
  'tray-thread': 'platform/win32/tray-thread.ts',
} as const;

const isBuilt = import.meta.filename.endsWith('.js');

/** Returns the path of a program's source, or in the built launcher that of its built file. */
export function ownProgramFile(name: keyof typeof OWN_PROGRAMS): string {
  return isBuilt
    ? path.join(import.meta.dirname, `${name}.js`)
    : path.join(import.meta.dirname, '..', OWN_PROGRAMS[name]);
}

/** An option of Node.js: stack traces of the built program then name the lines of the sources. */
export const NAME_SOURCES = '--enable-source-maps';

export function startThread(name: keyof typeof OWN_PROGRAMS, workerData: unknown): Worker {
  return new Worker(ownProgramFile(name), { workerData, execArgv: [NAME_SOURCES] });
}
