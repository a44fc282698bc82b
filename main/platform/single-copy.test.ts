/*
 * Tests `SingleCopy` with real lock files, sockets and, where a process must die or run out of
 * space, real child processes. Several copies in one process compete for the same folder just as
 * separate programs would. `makeCopy` registers each copy, so that the cleanup can release them
 * before the folder goes.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import net from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { StartError } from '../base/errors.ts';
import { SingleCopy } from './single-copy.ts';

let folder: string;
const copies: SingleCopy[] = [];

beforeEach(() => {
  // Longer than the path of a socket may be.
  folder = mkdtempSync(path.join(tmpdir(), `copy-${'long'.repeat(30)}-`));
});
afterEach(() => {
  // Releasing comes before the removal, since Windows doesn't delete files that are open.
  // `splice(0)` also empties the list for the next test.
  for (const copy of copies.splice(0)) copy.release();
  rmSync(folder, { recursive: true });
});

function makeCopy(options?: { patience: number }): SingleCopy {
  const copy = new SingleCopy(folder, options);
  copies.push(copy);
  return copy;
}

test('a second copy hands its arguments to the first; once that has ended, another one can start', async () => {
  const received: string[][] = [];
  const first = makeCopy();
  expect(await first.take([], (args) => received.push(args))).toBe(true);
  // A line break ends a message, so one inside an argument must arrive escaped, as must quotes.
  const args = ['--launch-instance=2048', 'ä "b"\nc'];
  expect(await makeCopy().take(args, () => undefined)).toBe(false);
  expect(received).toEqual([args]);

  first.release();
  expect(await makeCopy().take([], () => undefined)).toBe(true);
});

test('a copy that starts while the last one ends waits for that, and keeps its arguments', async () => {
  const received: string[][] = [];
  const last = makeCopy();
  await last.take([], (args) => received.push(args));
  // Connects by hand, to hold a connection open without having sent anything yet.
  const early = net.connect(readFileSync(path.join(folder, 'copy.address'), 'utf8'));
  await once(early, 'connect');
  // Gives the server a turn to accept the connection before it closes.
  await setImmediate();

  last.stopListening();
  // The message arrives when the server no longer listens, so the reply is empty and the arguments
  // aren't passed on.
  early.end('["--launch-instance=2048"]\n');
  let answer = '';
  early.on('data', (text) => (answer += text));
  // The lock is still held and the address is gone, so this copy keeps trying until `release`.
  const next = makeCopy().take(['--launch-instance=2048'], () => undefined);
  await once(early, 'close');
  expect([answer, received]).toEqual(['', []]);
  last.release();
  expect(await next).toBe(true);
});

test('a copy that ends for a later one leaves its place to it; one that only fails to serve it goes on', async () => {
  const received: string[] = [];
  const first = makeCopy();
  await first.take([], async ([wish]) => {
    received.push(wish!);
    await setImmediate();
    if (wish === 'fail') throw new Error('A fault');
    first.stopListening();
    // The lock outlasts the empty reply by 300 ms. With a retry each 100 ms, the later copy meets
    // it a few times before it gets the place.
    setTimeout(() => first.release(), 300);
  });
  // The error is only logged. The server still listens, so the arguments count as received.
  expect(await makeCopy().take(['fail'], () => undefined)).toBe(false);
  expect(await makeCopy().take(['end'], () => undefined)).toBe(true);
  expect(received).toEqual(['fail', 'end']);
});

test('of many copies that start at once exactly one wins, and hears of all others', async () => {
  const received: string[][] = [];
  const answers = await Promise.all(
    Array.from({ length: 8 }, (_, at) => makeCopy().take([String(at)], (a) => received.push(a))),
  );
  expect(answers.filter(Boolean)).toHaveLength(1);
  // Seven, not more: a copy that has to retry must not deliver its arguments twice.
  expect(received).toHaveLength(7);
});

test('a lock file with foreign bytes is made anew', async () => {
  // These 1500 bytes are no SQLite database. A copy that finds them empties the file and tries
  // again, while the other may do the same.
  writeFileSync(path.join(folder, 'copy.lock'), 'something else '.repeat(100));
  const answers = await Promise.all([1, 2].map(() => makeCopy().take([], () => undefined)));
  expect(answers.filter(Boolean)).toHaveLength(1);
});

test('a copy that was killed locks nobody out', async () => {
  const script = `
    const { SingleCopy } = await import(${JSON.stringify(path.join(import.meta.dirname, 'single-copy.ts'))});
    await new SingleCopy(${JSON.stringify(folder)}).take([], () => {});
    console.log('taken');
    setInterval(() => {}, 1000);`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', script]);
  // The output comes after `take`, so the child holds the lock when it is killed.
  await once(child.stdout, 'data');
  // This signal leaves no time for cleanup: the address file stays behind, and only the system
  // gives up the lock.
  child.kill('SIGKILL');
  await once(child, 'exit');
  expect(await makeCopy().take([], () => undefined)).toBe(true);
});

test.skipIf(process.platform === 'win32')('a full disk keeps nobody from starting', () => {
  const script = `
    const { SingleCopy } = await import(${JSON.stringify(path.join(import.meta.dirname, 'single-copy.ts'))});
    const copy = new SingleCopy(${JSON.stringify(folder)});
    console.log(await copy.take([], () => {}));
    copy.release();`;
  // No file may grow, which fails as it does on a full disk.
  const shell = 'ulimit -f 0 && exec "$0" --input-type=module -e "$1"';
  // `$0` is the path of Node and `$1` the script. `exec` keeps the limit that the shell has set.
  const { stdout } = spawnSync('sh', ['-c', shell, process.execPath, script], { encoding: 'utf8' });
  // Only the last line counts, as log output may come before it.
  expect(stdout.trim().split('\n').at(-1)).toBe('true');
});

test('a start fails when the copy that runs does not answer', async () => {
  const first = makeCopy();
  await first.take([], () => undefined);
  const silent = net.createServer((socket) => socket.destroy()).listen(0);
  await once(silent, 'listening');
  // Nobody listens at this path, so each attempt fails while the lock stays held. With a patience
  // of 50 ms and a pause of 100 ms, the second failure is past the deadline.
  writeFileSync(path.join(folder, 'copy.address'), path.join(folder, 'nothing'));
  await expect(makeCopy({ patience: 50 }).take([], () => undefined)).rejects.toThrow(StartError);
  silent.close();
});

test.skipIf(process.platform === 'win32')('only the user can find the socket', async () => {
  await makeCopy().take([], () => undefined);
  // The mask drops the bits for the file's type. What remains lets the owner read and write, and
  // nobody else.
  expect(statSync(path.join(folder, 'copy.address')).mode & 0o777).toBe(0o600);
});
