/*
 * Checks that arguments reach a game unchanged, whether it is started directly, through a program
 * or through a shell. Where possible, a real process prints what it received, and the test
 * compares that with what was sent. The rules for cmd.exe are tested on the text of its line, with
 * "win32" passed in, so they are tested on other systems too. The last tests cover the commands
 * around a game and the token in the log.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { quoteForShell, runHook } from './shell.ts';
import { startGame, wrapInShell } from './start-game.ts';

/** Names and addresses as somebody would choose them who wants a shell to do something. */
const HOSTILE = [
  '$(touch hacked)',
  '`touch hacked`',
  "it's; touch hacked",
  '" && touch hacked && "',
  '%PATH% ^& $HOME $& $1',
  'back\\slash\\',
  'two\nlines',
  '',
];

let folder: string;

beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'start-'));
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * With -e there is no script path in argv, so the arguments start at index 1. An unset W becomes
 * null in the JSON.
 */
const tellArguments =
  'process.stdout.write(JSON.stringify([process.env.W, ...process.argv.slice(1)]))';
/**
 * Hands on only PATH, so a value of W can only come from the wrapper.
 */
const command = () => ({
  executable: process.execPath,
  args: ['-e', tellArguments, '--', ...HOSTILE],
  cwd: folder,
  env: { PATH: process.env.PATH },
});

// The wrapper with "%command%" is a line for the shell. The others are a program with arguments:
// extra spaces don't count, and quotation marks keep "W=3 4" together.
test.skipIf(process.platform === 'win32').each([
  ['without a wrapper', undefined, null],
  ['in a shell', 'W=1 %command%', '1'],
  ['in a program', ' env  W=2 ', '2'],
  ['in a program between quotation marks', '"env" "W=3 4"', '3 4'],
])('arguments reach the game as they are %s', async (_, wrapperCommand, variable) => {
  const game = startGame(command(), { instanceName: 'One', wrapperCommand });
  expect(JSON.parse(await text(game.stdout!))).toEqual([variable, ...HOSTILE]);
  // Had a shell run one of the arguments, "touch" would have left this file in the game's folder.
  expect(existsSync(path.join(folder, 'hacked'))).toBe(false);
});

test('a program that chooses the graphics card takes the wrapper’s place', async () => {
  const options = { instanceName: 'One', wrapperCommand: 'env W=1', hasGpuWrapper: true };
  const game = startGame(command(), options);
  // The null shows that "env W=1" was not run.
  expect(JSON.parse(await text(game.stdout!))).toEqual([null, ...HOSTILE]);
});

describe('cmd.exe', () => {
  // A backslash at the end is doubled, or it would escape the closing quote for the program. For
  // "100%", the quotes are closed after 100, the sign is written as ^%, and the quotes are opened
  // again. That puts a quote after the backslash in "C:\%TEMP%", so it is doubled too.
  test.each([
    ['plain', '"plain"'],
    ['C:\\My Games\\', '"C:\\My Games\\\\"'],
    ['a" & calc & "', '"a"" & calc & """'],
    ['\\"', '"\\\\"""'],
    ['100%', '"100"^%""'],
    ['C:\\%TEMP%', '"C:\\\\"^%"TEMP"^%""'],
    ['two\r\nlines', '"two lines"'],
    ['', '""'],
  ])('gets %j quoted', (part, quoted) => {
    // The program's path keeps its "%" as it is: only arguments are escaped.
    expect(quoteForShell(['C:\\100%\\java.exe', part], 'win32')).toBe(
      `"C:\\100%\\java.exe" ${quoted}`,
    );
  });

  // For cmd.exe each quote switches between inside and outside, so a doubled one leaves the text
  // after it inside. Only spaces and escaped percent signs may be outside.
  test('gets nothing outside of quotes that it could run', () => {
    const line = quoteForShell(['java.exe', ...HOSTILE], 'win32');
    // What stays when everything within quotes goes, as cmd.exe sees them.
    expect(line.replace(/"[^"]*"/g, '')).toMatch(/^(?: |\^%)*$/);
  });

  test('runs the wrapper with only its first "%command%" replaced', () => {
    // In a replacement string, "$&" would stand for the matched text. As an argument it must come
    // through literally.
    const { args, options } = wrapInShell(
      { executable: 'C:\\java.exe', args: ['$&'] },
      'start /wait %command% %command%',
      'win32',
    );
    expect(args).toEqual(['/d', '/s', '/c', '"start /wait "C:\\java.exe" "$&" %command%"']);
    expect(options).toMatchObject({ windowsVerbatimArguments: true });
  });

  // cmd.exe takes at most 8191 characters in a line, which the argument of 9000 exceeds.
  test('runs a command that is too long for its line', async () => {
    const long = [...HOSTILE, 'x'.repeat(9000)];
    const { args, options } = wrapInShell(
      { executable: process.execPath, args: ['-e', tellArguments, '--', ...long] },
      'start /wait %command%',
      'win32',
    );
    // Takes the runtime and its two arguments out of the line and runs them without cmd.exe, but
    // with the environment that was prepared for it.
    const [, runtime, ...handed] = /^"start \/wait "(.*)" "(.*)" "(.*)""$/.exec(args.at(-1)!)!;
    const run = spawn(runtime!, handed, { env: options!.env });
    // A line end can't be kept in a line for cmd.exe, so a space in its place is the one change
    // allowed.
    const expected = long.map((part) => part.replace('\n', ' '));
    expect(JSON.parse(await text(run.stdout))).toEqual([null, ...expected]);
  });
});

test.skipIf(process.platform === 'win32')(
  'commands around the game run in its folder, and may fail',
  async () => {
    // The exit code 3 makes the command fail after it has written its file, and runHook must still
    // resolve.
    await runHook('pre-launch', 'pwd > where.txt; exit 3', folder);
    expect(readFileSync(path.join(folder, 'where.txt'), 'utf8')).toContain(path.basename(folder));
    // Here the shell can't even be started, because its folder doesn't exist.
    await runHook('post-exit', 'true', path.join(folder, 'missing'));
  },
);

test('the log never shows the token', async () => {
  // The log is read from its file, in a process of its own: unit tests keep no log.
  const home = path.join(folder, 'home');
  // Starts a game in each of the three ways, with the token both as a whole argument and in the
  // middle of one.
  const script = `
    const { openLog } = await import(${JSON.stringify(path.join(import.meta.dirname, '../../base/log.ts'))});
    openLog(${JSON.stringify(path.join(home, 'log.txt'))});
    const { startGame } = await import(${JSON.stringify(path.join(import.meta.dirname, 'start-game.ts'))});
    const token = 'very-secret';
    for (const wrapperCommand of [undefined, 'env', 'env %command%']) {
      const args = ['-e', '0', '--', token, 'token:' + token + ':uuid'];
      const command = { executable: process.execPath, args, cwd: '.', env: process.env };
      startGame(command, { instanceName: 'One', accessToken: token, wrapperCommand });
    }`;
  const game = startGame(
    {
      executable: process.execPath,
      args: ['--input-type=module', '-e', script],
      cwd: folder,
      env: { ...process.env, TARNWICK_HOME: home },
    },
    { instanceName: 'One' },
  );
  await once(game, 'close');
  const log = readFileSync(path.join(home, 'log.txt'), 'utf8');
  expect(log).not.toContain('very-secret');
  // An empty log would pass the check above, so all three commands must be there with both tokens
  // replaced.
  expect(log.match(/-- <REDACTED_TOKEN> token:<REDACTED_TOKEN>:uuid/g)).toHaveLength(3);
});
