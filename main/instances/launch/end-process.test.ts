import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { systemClock, type Clock } from '../../base/clock.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { windowsProgram } from '../../base/windows-program.ts';
import { DATA_DIR } from '../../core/paths.ts';
import { endProcess } from './end-process.ts';
import { areWorldsBeingWritten } from './world-writes.ts';

const directory = path.join(DATA_DIR, 'instances/one');

/** Seconds since the game was told to stop. Each wait is over at once. */
class HurriedClock implements Clock {
  seconds = 0;
  readonly #tick: (seconds: number) => void;

  constructor(tick: (seconds: number) => void) {
    this.#tick = tick;
  }

  now(): number {
    return Date.UTC(2026, 0, 1) + this.seconds * 1000;
  }

  after(ms: number, run: () => void) {
    setImmediate(() => {
      this.seconds += ms / 1000;
      this.#tick(this.seconds);
      run();
    });
    return () => {};
  }

  every(): never {
    throw new Error('Nobody asks for that here');
  }
}

beforeEach(() => rmSync(directory, { recursive: true, force: true }));

/** Until the end of the test, this is Windows, and `script` is its taskkill. */
function actAsWindows(script: string): void {
  const programs = path.join(DATA_DIR, 'programs');
  mkdirSync(programs, { recursive: true });
  const taskkill = path.join(programs, windowsProgram('taskkill.exe'));
  writeFileSync(taskkill, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`);
  Object.assign(platformInfo, { isWindows: true });
  onTestFinished(() => {
    Object.assign(platformInfo, { isWindows: false });
    vi.unstubAllEnvs();
  });
}

interface Game {
  file?: string;
  /** Seconds for which it writes there. */
  writes?: number;
  /** When the computer sleeps for an hour. */
  sleepsAt?: number;
  /** Seconds that the launcher takes to see whether it still writes. */
  lookTakes?: number;
  isOnWindows?: true;
}

test.each<[string, number, Game]>([
  ['does nothing', 10, {}],
  ['saves its world', 50, { file: 'saves/World/region/r.0.0.mca', writes: 40 }],
  ['saves a linked world', 50, { file: 'elsewhere/World/region/r.0.0.mca', writes: 40 }],
  ['packs its world', 50, { file: 'simplebackups/World.zip', writes: 40 }],
  ['writes its log', 10, { file: 'logs/latest.log', writes: 40 }],
  ['never stops saving', 120, { file: 'saves/World/region/r.0.0.mca', writes: 1000 }],
  ['sleeps with the computer', 3600 + 19, { sleepsAt: 9 }],
  ['has its worlds on a slow drive', 16, { lookTakes: 6 }],
  ['has closed the last file of its world on Windows', 30, { writes: 1, isOnWindows: true }],
  ['does nothing on Windows', 10, { isOnWindows: true }],
])('a game that %s is forced to stop after %i seconds', async (_, expected, game) => {
  const { file = 'saves/World/level.dat', writes = 0, sleepsAt, lookTakes = 0 } = game;
  if (game.isOnWindows) actAsWindows('case "$*" in */F*) exit 1 ;; esac; echo asked');
  const write = (name: string, time: number) => {
    const target = path.join(directory, name);
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSync(target, '');
    utimesSync(target, time / 1000, time / 1000);
  };
  const clock = new HurriedClock((seconds) => {
    if (seconds < writes) write(file, clock.now());
    if (sleepsAt && Math.abs(seconds - sleepsAt) < 0.05) clock.seconds += 3600;
  });
  // Files of an unpacked world may have a date in the future.
  write('saves/Unpacked/level.dat', clock.now() + 365 * 24 * 3_600_000);
  const elsewhere = path.join(directory, 'elsewhere/World');
  mkdirSync(elsewhere, { recursive: true });
  symlinkSync(elsewhere, path.join(directory, 'saves/Linked'), 'junction');
  const child = spawn('/bin/sh', ['-c', 'trap "" TERM; echo; while :; do sleep 1; done'], {
    detached: true,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  await once(child.stdout, 'data');

  const exit = once(child, 'exit');
  await endProcess(child, {
    name: 'The game',
    clock,
    isSaving: (since) => {
      clock.seconds += lookTakes;
      return areWorldsBeingWritten(directory, since, clock);
    },
  });
  await exit;
  expect(clock.seconds).toBeGreaterThanOrEqual(expected - 0.1);
  expect(clock.seconds).toBeLessThan(expected + 2.5);
});

test.skipIf(platformInfo.isWindows)(
  'on Windows, a game that has no window any more may go on saving',
  async () => {
    // Like the real program, this fails and prints nothing if there is no window to close.
    actAsWindows('exit 1');
    const game = spawn('cat', { stdio: ['pipe', 'ignore', 'ignore'] });
    const exit = once(game, 'exit');
    await endProcess(game, {
      name: 'The game',
      clock: systemClock,
      isSaving: async () => {
        // The game has saved its world after all, and ends by itself.
        game.stdin.end();
        return true;
      },
    });
    expect(await exit).toEqual([0, null]);
  },
);

test.skipIf(platformInfo.isWindows)(
  'on Windows, a game is asked to end even if it has started a program without a window',
  async () => {
    // Like the real program, this asks nobody if one of several processes has no window.
    actAsWindows('case "$*" in */T*) exit 1 ;; esac; kill "$2"; echo asked');
    const game = spawn('cat', { stdio: ['pipe', 'ignore', 'ignore'] });
    const exit = once(game, 'exit');
    await endProcess(game, { name: 'The game', clock: systemClock });
    expect(await exit).toEqual([null, 'SIGTERM']);
  },
);
