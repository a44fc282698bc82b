/*
 * Checks the app that `keepProgramApp` makes, in a new temporary home for each test. Some tests
 * run the app's script for real: fake system tools in the home come first on the PATH, and the
 * file `trace` shows what was started or said. Others compare contents and inode numbers to see
 * which parts were replaced.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  closeSync,
  fchmodSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { until } from '../../../tests/until.ts';
import { keepProgramApp } from './program-app.ts';

describe.skipIf(process.platform === 'win32')('the app on macOS', () => {
  let home: string;
  let folder: string;
  let app: string;
  let trace: string;

  beforeEach(() => {
    home = mkdtempSync(path.join(tmpdir(), 'app-'));
    folder = path.join(home, 'Applications');
    app = path.join(folder, 'Tarnwick.app');
    trace = path.join(home, 'trace');
    writeFileSync(path.join(home, 'icon.png'), 'a picture');
  });
  afterEach(() => rmSync(home, { recursive: true }));

  const keep = (starter: string, arch = 'arm64') =>
    keepProgramApp({ folder, starter, iconFile: path.join(home, 'icon.png'), arch });

  /** Returns the file that the app's description names. */
  function partOf(place: string, key: string): string {
    // The file's name is taken from the description, as macOS does it, so a script or icon stored
    // under another name makes the test fail.
    const info = readFileSync(path.join(app, 'Contents/Info.plist'), 'utf8');
    const name = new RegExp(`<key>${key}</key><string>(.*?)</string>`).exec(info)![1]!;
    return path.join(app, 'Contents', place, name);
  }
  const script = () => partOf('MacOS', 'CFBundleExecutable');

  /** Starts the app as macOS does. Resolves when it has ended, and nobody holds its output. */
  async function open(): Promise<void> {
    const env = { HOME: home, PATH: `${home}:/usr/bin:/bin:/usr/sbin:/sbin` };
    await once(spawn(script(), { env, cwd: '/', detached: true }), 'close');
  }

  test('ends while the program starts, whatever the name of its folder', async () => {
    // After the quotes, the variable and the backticks come a backslash with an "n" and then a
    // real line break. Each would change the path if the script didn't quote it.
    const place = path.join(home, `it's "Zoë’s" $HOME \`id\` \\n\n games`);
    const starter = path.join(place, 'tarnwick');
    const appRuns = path.join(home, 'app-runs');
    mkdirSync(place);
    // Only if the program leads a group of processes does "kill" find that.
    writeFileSync(
      starter,
      `while [ -e "$HOME/app-runs" ]; do sleep 0.1; done
      kill -0 -$$ && printf %s "$0" > "$HOME/trace"`,
    );
    await keep(starter);
    // While this file exists, the program keeps looping. It is removed only after `open` resolves,
    // so a script that waited for its program would never get past that line.
    writeFileSync(appRuns, '');
    await open();
    rmSync(appRuns);
    // With `set -m` the subshell leads a group, and `exec sh` keeps its process id. So `$$` is
    // also the number of the group, and `kill -0` finds it.
    await until(() => expect(readFileSync(trace, 'utf8')).toBe(starter));
  });

  /** Puts a script in the place of a program of the system. */
  const addTool = (name: string, script: string) =>
    writeFileSync(path.join(home, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });

  test('lets Terminal start the program where macOS lets only that read', async () => {
    const starter = path.join(home, 'tarnwick');
    writeFileSync(starter, 'echo started > "$HOME/trace"');
    // A failing `head` acts as the refused read: `&&` then skips `exec`, and the shell goes on to
    // `open`.
    addTool('head', 'exit 1');
    addTool('open', 'printf %s "$*" > "$HOME/trace"');
    await keep(starter);
    await open();
    await until(() => expect(readFileSync(trace, 'utf8')).toBe(`-a Terminal ${starter}`));
  });

  test('says where the program was, if that is gone', async () => {
    // The empty loop leaves the last argument in `text`, which is where the script passes its
    // message.
    addTool('osascript', 'for text; do :; done\nprintf %s "$text" > "$HOME/trace"');
    await keep("/Volumes/Zoë's disk/games/tarnwick");
    await open();
    expect(readFileSync(trace, 'utf8')).toContain("no longer in /Volumes/Zoë's disk/games:");
  });

  test('changes only the path in its script later, unless the Mac is of another kind', async () => {
    // Maps each path to its inode number. A file that is replaced gets a new number, even if its
    // content is the same.
    const parts = () => {
      const names = readdirSync(app, { recursive: true, encoding: 'utf8' });
      return new Map(
        names.map((name) => [path.join(app, name), statSync(path.join(app, name)).ino]),
      );
    };
    await keep('/games/tarnwick');
    const icon = readFileSync(partOf('Resources', 'CFBundleIconFile'));
    // The length counts the headers too: the 9 bytes of "a picture" become 17 in the inner part
    // and 25 in the whole file.
    expect(icon.readUInt32BE(4)).toBe(icon.length);
    const first = parts();
    await keep('/games/tarnwick');
    expect(parts()).toEqual(first);

    await keep('/moved/tarnwick');
    expect(readFileSync(script(), 'utf8')).toContain("'/moved/tarnwick'");
    expect([...parts()].filter(([file, id]) => first.get(file) !== id)).toEqual([
      [script(), expect.any(Number)],
    ]);

    await keep('/moved/tarnwick', 'x64');
    expect(readFileSync(path.join(app, 'Contents/Info.plist'), 'utf8')).not.toContain('arm64');
    expect(readdirSync(folder)).toEqual(['Tarnwick.app']);
  });

  test('is made anew if macOS refuses changes inside it', async () => {
    await keep('/games/tarnwick');
    // Nobody can write a new script beside the old one, and only root can delete that.
    mkdirSync(`${script()}.tmp`);
    const scripts = openSync(path.dirname(script()), 'r');
    // The mode is changed through the open folder, because later the same path may lead to the new
    // app's folder.
    fchmodSync(scripts, 0o500);
    await keep('/moved/tarnwick');
    fchmodSync(scripts, 0o700);
    closeSync(scripts);
    expect(readFileSync(script(), 'utf8')).toContain("'/moved/tarnwick'");
  });

  test.each([
    ['a file', () => writeFileSync(app, 'mine')],
    ['an empty folder', () => mkdirSync(app)],
    ['a link to a disk that is away', () => symlinkSync('/Volumes/away', app)],
    ['what can’t be read', () => symlinkSync(app, app)],
    [
      'an app',
      () => {
        mkdirSync(path.join(app, 'Contents'), { recursive: true });
        writeFileSync(path.join(app, 'Contents/Info.plist'), 'mine');
      },
    ],
  ])('leaves alone what the player has given its name: %s', async (_, make) => {
    mkdirSync(folder);
    make();
    const listAll = () => readdirSync(folder, { recursive: true });
    const before = listAll();
    // For the first four, reading the description fails, and so does the call. The last has a
    // description without the launcher's identifier, so the call returns early.
    await keep('/games/tarnwick').catch(() => undefined);
    expect(listAll()).toEqual(before);
  });
});
