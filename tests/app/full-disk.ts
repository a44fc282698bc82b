/**
 * Loaded into the program before all else. While the file named by TARNWICK_FULL_DISK exists, the
 * disk seems full: files can still be created and emptied, but not written to, and no temporary
 * folder can be created.
 */
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const { existsSync, openSync, closeSync, fstatSync } = fs;
const mark = process.env.TARNWICK_FULL_DISK ?? '';

function noSpace(syscall: string): Error {
  const message = `ENOSPC: no space left on device, ${syscall}`;
  return Object.assign(new Error(message), { code: 'ENOSPC', errno: -28, syscall });
}

const isFull = (content: unknown): boolean =>
  existsSync(mark) && (content as { length?: number }).length !== 0;

/** False for pipes and sockets: a full disk doesn't affect them. */
const isOnDisk = (file: unknown): boolean => typeof file !== 'number' || fstatSync(file).isFile();

type Writer = (...args: never[]) => unknown;

/** Makes the named functions of `owner` call `fail` while the disk is full. */
function replace<T extends object>(
  owner: T,
  names: (keyof T)[],
  fail: (syscall: string, args: unknown[]) => unknown,
  contentAt = 1,
): void {
  for (const name of names) {
    const original = owner[name] as Writer;
    const replaced = function (this: unknown, ...args: unknown[]): unknown {
      const goesOn = !isFull(args[contentAt]) || (owner === fs && !isOnDisk(args[0]));
      return goesOn ? original.apply(this, args as never[]) : fail(String(name), args);
    };
    owner[name] = replaced as T[keyof T];
  }
}

/** Creates or empties the file, since that works on a full disk too. Only writing to it fails. */
function empty(file: unknown, options: unknown): void {
  if (typeof file !== 'string') return;
  const { flag = 'w' } = (typeof options === 'object' && options) as { flag?: string };
  closeSync(openSync(file, flag));
}

const handle = await fs.promises.open(import.meta.filename);
const handles = Object.getPrototypeOf(handle) as fs.promises.FileHandle;
await handle.close();

replace(fs, ['writeSync', 'writevSync'], (syscall) => {
  throw noSpace(syscall);
});
replace(
  fs,
  ['mkdtempSync'],
  () => {
    throw noSpace('mkdtemp');
  },
  0,
);
replace(fs, ['write', 'writev'], (syscall, args) => {
  process.nextTick(args.at(-1) as (error: Error) => void, noSpace(syscall));
});
replace(fs, ['writeFileSync', 'appendFileSync'], (_, [file, , options]) => {
  empty(file, options);
  throw noSpace('write');
});
replace(fs, ['copyFileSync'], (_, [, target]) => {
  empty(target, undefined);
  throw noSpace('copyfile');
});
replace(fs.promises, ['writeFile', 'appendFile'], async (_, [file, , options]) => {
  empty(file, options);
  throw noSpace('write');
});
replace(fs.promises, ['copyFile'], async (_, [, target]) => {
  empty(target, undefined);
  throw noSpace('copyfile');
});
const refuse = async (): Promise<never> => Promise.reject(noSpace('write'));
replace(handles, ['write', 'writev', 'writeFile', 'appendFile'], refuse, 0);
syncBuiltinESMExports();
