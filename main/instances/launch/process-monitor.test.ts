import { spawn, type ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { PassThrough } from 'node:stream';
import { finished } from 'node:stream/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { beforeEach, describe, expect, test } from 'vitest';
import { decode } from '../../../bridge/wire.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { decoderOf } from '../../base/system-text.ts';
import { setPlatform } from '../../platform/current.ts';
import type { RecordingWindow } from '../../platform/recording-windows.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { Log4jEventParser } from './log4j-events.ts';
import { readLines } from './output-lines.ts';
import { extractCrashHint, ProcessMonitor } from './process-monitor.ts';

let window: RecordingWindow;

beforeEach(() => {
  const platform = new RecordingPlatform();
  setPlatform(platform);
  window = platform.windows.create({
    page: 'console.html',
    width: 1,
    height: 1,
    minWidth: 1,
    minHeight: 1,
    backgroundColor: '',
  });
  window.show();
});

/** The lines of each batch that the window got. */
function batches(): string[][] {
  return window.received.map(
    (text) => (decode(text) as { payload: { lines: string[] } }).payload.lines,
  );
}

function follow(process: ChildProcess, clock?: ManualClock) {
  const lines: string[] = [];
  const exits: number[] = [];
  const ended = Promise.withResolvers<void>();
  const monitor = new ProcessMonitor({
    instanceId: 'one',
    process,
    onLine: (line) => lines.push(line),
    onExit: (code) => {
      exits.push(code);
      ended.resolve();
    },
    ...(clock && { clock }),
  });
  return { monitor, lines, exits, ended: ended.promise };
}

/** A game whose output and end come when the test says so. */
class ManualProcess extends EventEmitter {
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  readonly pid = 1;
}

function followManually() {
  const process = new ManualProcess();
  const clock = new ManualClock();
  const followed = follow(process as unknown as ChildProcess, clock);
  const print = async (text: string | Buffer) => {
    process.stdout.write(text);
    await nextTurn();
    await nextTurn();
  };
  return { process, clock, print, ...followed };
}

test('a game is followed to its end, with the last lines before it', async () => {
  const script = `
    process.stdout.write('first\\r\\nsecond\\n');
    process.stderr.write('#@!@# Game crashed! #@!@# /game/crash.txt\\nno line end');
    process.exitCode = 3;`;
  const game = follow(spawn(process.execPath, ['-e', script]));
  await game.ended;
  expect(game.lines.toSorted()).toEqual([
    '#@!@# Game crashed! #@!@# /game/crash.txt',
    'first',
    'no line end',
    'second',
  ]);
  expect(batches().flat()).toEqual(game.lines);
  expect(game.monitor.getCrashHint()).toBe('/game/crash.txt');
  expect(game.exits).toEqual([3]);
});

test('a program that is not there ends once, with -1 and the reason', async () => {
  const game = follow(spawn('/missing/java', ['secret']));
  await game.ended;
  await nextTurn();
  expect(game.exits).toEqual([-1]);
  expect(game.lines).toEqual(['[ProcessMonitor] Error: spawn /missing/java ENOENT']);
});

test('the end waits a second for pipes that somebody else holds open', async () => {
  const { process, clock, exits, lines, print, ended } = followManually();
  process.emit('exit', null, 'SIGTERM');
  await print('late\n');
  clock.advance(999);
  await nextTurn();
  expect(exits).toEqual([]);
  clock.advance(1);
  await ended;
  process.emit('close', null, 'SIGTERM');
  await print('too late\n');
  expect(exits).toEqual([-1]);
  expect(lines).toEqual(['late', 'too late']);
});

test('a signal that fails does not end the game', async () => {
  const { process, exits } = followManually();
  process.emit('error', new Error('kill EPERM'));
  await nextTurn();
  expect(exits).toEqual([]);
});

test('windows get the lines in batches, rarely while nobody looks', async () => {
  const { clock, print } = followManually();
  await print('a\nb\n');
  clock.advance(49);
  await print('c\n');
  expect(batches()).toEqual([]);
  clock.advance(1);
  expect(batches()).toEqual([['a', 'b', 'c']]);

  window.hide();
  await print('d\n');
  expect(clock.waits).toEqual([500]);
});

test('a flood of output is split, and all of it arrives before the end', async () => {
  const { process, clock, print, lines, ended } = followManually();
  await print('x\n'.repeat(12_000));
  clock.advance(50);
  expect(batches().map((batch) => batch.length)).toEqual([5000]);
  process.emit('exit', 0);
  process.emit('close', 0);
  await ended;
  expect(batches().map((batch) => batch.length)).toEqual([5000, 5000, 2000]);
  expect(lines).toHaveLength(12_000);
});

test('lines and characters may arrive in parts', async () => {
  const { print, lines } = followManually();
  const bytes = Buffer.from('é\r\n\nb\rc\n');
  for (const byte of bytes) await print(Buffer.of(byte));
  expect(lines).toEqual(['é', '', 'b', 'c']);
});

test.each([
  // "Привет" and "日本" in the code pages of Russian and Japanese Windows.
  ['1251', 'cff0e8e2e5f2', 'Привет'],
  ['932', '93fa967b', '日本'],
  ['1', '41', 'A'],
])('old versions of Java print in code page %s', async (codePage, hex, text) => {
  const stream = new PassThrough();
  const lines: string[] = [];
  readLines(
    stream,
    (line) => lines.push(line),
    () => decoderOf(codePage),
  );
  stream.end(Buffer.concat([Buffer.from('Grüße\n'), Buffer.from(hex, 'hex'), Buffer.from('\nä')]));
  await finished(stream);
  expect(lines).toEqual(['Grüße', text, 'ä']);
});

test.each([
  ['#@!@# a #@!@# b ', 'b'],
  ['text #@!@#', undefined],
  ['text', undefined],
])('the crash report in %j is %j', (line, hint) => {
  expect(extractCrashHint(line)).toBe(hint);
});

describe('log events', () => {
  const time = new Date(2024, 0, 1, 9, 5, 3).getTime();
  const head = `<log4j:Event logger="a.B" timestamp="${time}" level="WARN" thread="Render thread">`;

  /** What the player reads of some output. */
  function read(output: string): string[] {
    const parser = new Log4jEventParser(() => time);
    const parsed = output.split('\n').map((line) => parser.parseLine(line));
    return [...parsed, parser.flush()]
      .filter((part) => part !== undefined)
      .map((part) => (typeof part === 'string' ? part : part.formatted));
  }

  test.each<[string, string, string[]]>([
    ['plain text stays', ' <b>\n\n</log4j:Event>', [' <b>', '', '</log4j:Event>']],
    [
      'an event becomes a line',
      `${head}\n  <log4j:Message><![CDATA[a <b> &lt;]]></log4j:Message>\n</log4j:Event>`,
      ['[09:05:03] [Render thread/WARN]: a <b> &lt;'],
    ],
    [
      'escaped text is decoded once',
      `${head}<log4j:Message>&amp;lt; &quot;</log4j:Message></log4j:Event>`,
      ['[09:05:03] [Render thread/WARN]: &lt; "'],
    ],
    [
      'a stack trace follows its message',
      `${head}<log4j:Message><![CDATA[a\nb]]></log4j:Message>
       <log4j:Throwable><![CDATA[Error\n  at x\n]]></log4j:Throwable></log4j:Event>`,
      ['[09:05:03] [Render thread/WARN]: a\nb\nError\n  at x'],
    ],
    [
      'what an event leaves out has usual values',
      '<log4j:Event ><log4j:Message></log4j:Message></log4j:Event>',
      ['[09:05:03] [main/INFO]: '],
    ],
    [
      'text between events passes',
      `${head}</log4j:Event>\nplain\n${head}`,
      ['[09:05:03] [Render thread/WARN]: ', 'plain', head],
    ],
    ['a broken event passes in the end', `${head}\nhalf`, [`${head}\nhalf`]],
  ])('%s', (_, output, expected) => {
    expect(read(output)).toEqual(expected);
  });

  test('an event without an end does not grow for ever', () => {
    const output = [head, ...Array.from({ length: 30 }, () => 'x'.repeat(1000))].join('\n');
    const parts = read(output);
    expect(parts.length).toBeGreaterThan(2);
    expect(parts.join('\n')).toContain(head);
  });
});
