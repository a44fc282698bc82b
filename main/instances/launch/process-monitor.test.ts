/*
 * Tests how a running game is followed: its two output streams become lines, the lines go to the
 * windows in batches, and the end is told once. Some tests spawn a real process through follow(),
 * while followManually() puts a hand-driven process and clock in its place, so that delays can be
 * checked to the millisecond. Before each test a recording platform and a shown window are set up,
 * and batches() decodes what that window received. The tests further down call the line reader,
 * the crash hint search and the log event parser directly, without a monitor.
 */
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

/**
 * Shared by the tests of this file, and replaced before each one, so batches of one test can't
 * show up in the next.
 */
let window: RecordingWindow;

beforeEach(() => {
  const platform = new RecordingPlatform();
  setPlatform(platform);
  // The platform has to be set before this, as the monitor broadcasts to the windows of the
  // current platform. The sizes don't matter here.
  window = platform.windows.create({
    page: 'console.html',
    width: 1,
    height: 1,
    minWidth: 1,
    minHeight: 1,
    backgroundColor: '',
  });
  // The monitor picks its interval by whether any window is visible: 50 ms if so, otherwise 500
  // ms. Without this call the tests that advance the clock by 50 ms would see no batch.
  window.show();
});

/** The lines of each batch that the window got. */
function batches(): string[][] {
  // The cast assumes that nothing but game output is sent to the window. Another kind of message
  // would have no lines, and would appear as undefined.
  return window.received.map(
    (text) => (decode(text) as { payload: { lines: string[] } }).payload.lines,
  );
}

/**
 * Collects what the monitor reports. Without a clock the option is left out, and the monitor runs
 * on the system's clock. The exits are kept in a list because a promise resolves just once and
 * would hide a second call of onExit.
 */
function follow(process: ChildProcess, clock?: ManualClock) {
  const lines: string[] = [];
  const exits: number[] = [];
  const ended = Promise.withResolvers<void>();
  const monitor = new ProcessMonitor({
    instanceId: 'one',
    process,
    accessToken: 'eyJ.secret',
    onLine: (line) => lines.push(line),
    onExit: (code) => {
      // Stored before the promise resolves, so a test that awaited the end finds the code in the
      // list.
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
  /**
   * The monitor takes a defined pid as the sign that the game has started. With undefined, an
   * error event would end the run with -1 instead of being logged.
   */
  readonly pid = 1;
}

function followManually() {
  const process = new ManualProcess();
  const clock = new ManualClock();
  // The cast holds as long as the monitor uses just the streams, the pid and the events of a
  // process.
  const followed = follow(process as unknown as ChildProcess, clock);
  const print = async (text: string | Buffer) => {
    // The stream hands its data on asynchronously. Two turns of the event loop let the text pass
    // through the line reader before the test looks at the results.
    process.stdout.write(text);
    await nextTurn();
    await nextTurn();
  };
  return { process, clock, print, ...followed };
}

test('a game is followed to its end, with the last lines before it', async () => {
  // The backslashes are doubled so that the child's script, not this template, turns them into
  // line ends. Setting exitCode lets the child end by itself once its output is written, where
  // process.exit() could cut off text still on its way through a pipe.
  const script = `
    process.stdout.write('first\\r\\nsecond\\n');
    process.stderr.write('#@!@# Game crashed! #@!@# /game/crash.txt\\nno line end');
    process.exitCode = 3;`;
  const game = follow(spawn(process.execPath, ['-e', script]));
  await game.ended;
  // Sorted, because the order in which lines of two separate pipes arrive isn't fixed.
  expect(game.lines.toSorted()).toEqual([
    '#@!@# Game crashed! #@!@# /game/crash.txt',
    'first',
    'no line end',
    'second',
  ]);
  // Holds without any waiting, as the monitor sends its last batch before it calls onExit.
  expect(batches().flat()).toEqual(game.lines);
  expect(game.monitor.getCrashHint()).toBe('/game/crash.txt');
  expect(game.exits).toEqual([3]);
});

test('a program that is not there ends once, with -1 and the reason', async () => {
  const game = follow(spawn('/missing/java', ['secret']));
  await game.ended;
  // Gives further events of the failed process a chance to arrive, which would show as a second
  // exit code.
  await nextTurn();
  expect(game.exits).toEqual([-1]);
  expect(game.lines).toEqual(['[ProcessMonitor] Error: spawn /missing/java ENOENT']);
});

test('the end waits a second for pipes that somebody else holds open', async () => {
  const { process, clock, exits, lines, print, ended } = followManually();
  // A killed process has no exit code but null, which is told as -1. The close event is held back
  // here, as if another program still had the pipes open.
  process.emit('exit', null, 'SIGTERM');
  await print('late\n');
  clock.advance(999);
  await nextTurn();
  expect(exits).toEqual([]);
  clock.advance(1);
  await ended;
  // By now the run is over through the timer, so this event must not add a second exit code. Lines
  // printed after the end still reach onLine.
  process.emit('close', null, 'SIGTERM');
  await print('too late\n');
  expect(exits).toEqual([-1]);
  expect(lines).toEqual(['late', 'too late']);
});

// Windows gives exit codes as unsigned 32-bit numbers, and they are told as signed ones:
// 3221225477 - 4294967296 = -1073741819. Codes below 2147483648, such as 255, stay as they are.
test.each([
  [3221225477, -1073741819],
  [4294967295, -1],
  [255, 255],
])('the exit code %d is told as %d', async (code, told) => {
  const { process, exits, ended } = followManually();
  process.emit('exit', code, null);
  // The close event ends the wait for output at once, so the clock needn't be advanced.
  process.emit('close', code, null);
  await ended;
  expect(exits).toEqual([told]);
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
  // This line joins the batch that is already due and doesn't restart its timer: one more
  // millisecond sends all three.
  await print('c\n');
  expect(batches()).toEqual([]);
  clock.advance(1);
  expect(batches()).toEqual([['a', 'b', 'c']]);

  // Hidden before the next line is printed, since the interval is chosen at the moment a batch is
  // scheduled. The last batch had 3 lines, which asks for just 0.3 ms, so the 500 ms win.
  window.hide();
  await print('d\n');
  expect(clock.waits).toEqual([500]);
});

test('of a flood of output windows get the beginning and the end, with time to show them', async () => {
  const { process, clock, print, lines, ended } = followManually();
  const flood = Array.from({ length: 12_000 }, (_, i) => `line ${i}`);
  await print(`${flood.join('\n')}\n`);
  clock.advance(50);
  const [batch = []] = batches();
  expect(batch.slice(0, 1000)).toEqual(flood.slice(0, 1000));
  expect(batch.slice(-5000)).toEqual(flood.slice(-5000));
  // The first 1000 and the last 5000 lines are all different, so the batch has at least 6000 lines
  // and at most 6250.
  expect(batch.length).toBeLessThan(6251);
  await print('after\n');
  // At 10 lines per millisecond, a batch of 6000 lines puts the next one off by 600 ms, well over
  // the usual 50.
  expect(clock.waits).toEqual([batch.length / 10]);
  // The end doesn't keep to that wait: the line still pending is sent before onExit, though the
  // clock stands still.
  process.emit('exit', 0);
  process.emit('close', 0);
  await ended;
  expect(batches().slice(1)).toEqual([['after']]);
  expect(lines).toEqual([...flood, 'after']);
});

test('the access token is never shown', async () => {
  const { clock, print, lines } = followManually();
  // The token is replaced before a line goes to onLine or into a batch, so both must hold the same
  // text.
  await print('--accessToken eyJ.secret --version 1.20\n');
  clock.advance(50);
  expect(lines).toEqual(['--accessToken <REDACTED_TOKEN> --version 1.20']);
  expect(batches()).toEqual([lines]);
});

test('a line of one stream does not end up in an event of the other', async () => {
  const { process, print, lines } = followManually();
  // Opens an event on one stream without closing it. With a single parser for both streams, the
  // exception below would be held back as a part of this event.
  await print('<log4j:Event level="INFO">\n');
  process.stderr.write('Exception in thread "main"\n');
  await nextTurn();
  await nextTurn();
  expect(lines).toEqual(['Exception in thread "main"']);
});

test('lines and characters may arrive in parts', async () => {
  const { print, lines } = followManually();
  const bytes = Buffer.from('é\r\n\nb\rc\n');
  // Writing byte by byte splits the two bytes of "é" and also the pair \r\n, which must still
  // count as one line end. The second \n gives the empty line, and a lone \r ends a line too.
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
  // The lines before and after are UTF-8 and must stay readable next to the line in the code page,
  // so the decoding can't be settled once for the whole stream. The last line has no line end and
  // comes out when the stream ends.
  stream.end(Buffer.concat([Buffer.from('Grüße\n'), Buffer.from(hex, 'hex'), Buffer.from('\nä')]));
  await finished(stream);
  expect(lines).toEqual(['Grüße', text, 'ä']);
});

test('a line without an end doesn’t fill the memory', async () => {
  const stream = new PassThrough();
  const lengths: number[] = [];
  readLines(stream, ({ length }) => lengths.push(length));
  const dots = Buffer.alloc(700_000, '.');
  // Writes 3,500,000 characters without a line end. The line is cut to the first two pieces,
  // 1,400,000 characters, and the reader must recover at the next line end, so that "next" arrives
  // whole.
  for (let i = 0; i < 5; i++) stream.write(dots);
  stream.end('\nnext');
  await finished(stream);
  expect(lengths).toEqual([1_400_000, 4]);
});

// The text after the last marker counts. If nothing follows it, the result is undefined and not an
// empty string, so the monitor keeps the hint it had before.
test.each([
  ['#@!@# a #@!@# b ', 'b'],
  ['text #@!@#', undefined],
  ['text', undefined],
])('the crash report in %j is %j', (line, hint) => {
  expect(extractCrashHint(line)).toBe(hint);
});

describe('log events', () => {
  // Built from local time, so that the expected 09:05:03 holds in the time zone of any computer.
  const time = new Date(2024, 0, 1, 9, 5, 3).getTime();
  const head = `<log4j:Event logger="a.B" timestamp="${time}" level="WARN" thread="Render thread">`;

  /** What the player reads of some output. */
  function read(output: string): string[] {
    const parser = new Log4jEventParser(() => time);
    // The flush brings out what the parser still holds, such as an event that never ended.
    return [...output.split('\n').flatMap((line) => parser.parseLine(line)), ...parser.flush()];
  }

  // Each row has a name, the output and the lines expected of it. Line breaks inside the templates
  // count as output too. An empty line within plain text stays, while the one right after an event
  // is dropped.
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
      ['[09:05:03] [Render thread/WARN]: a', 'b', 'Error', '  at x'],
    ],
    [
      'what an event leaves out has usual values',
      '<log4j:Event ><log4j:Message></log4j:Message></log4j:Event>',
      ['[09:05:03] [main/INFO]: '],
    ],
    [
      'text between events passes',
      `${head}</log4j:Event>\n\nplain\n  \nbefore ${head}\n</log4j:Event> after`,
      [
        '[09:05:03] [Render thread/WARN]: ',
        'plain',
        '  ',
        'before ',
        '[09:05:03] [Render thread/WARN]: ',
        ' after',
      ],
    ],
    [
      'a crash between events passes at once',
      `${head}</log4j:Event>\n\n  at a.<init>(a.java:1)\n#@!@# crash.txt\n${head}</log4j:Event>`,
      [
        '[09:05:03] [Render thread/WARN]: ',
        '  at a.<init>(a.java:1)',
        '#@!@# crash.txt',
        '[09:05:03] [Render thread/WARN]: ',
      ],
    ],
    [
      'a message may contain XML',
      `${head}<log4j:Message><![CDATA[a ]]>]]&gt;<![CDATA[ </log4j:Event>
</log4j:Message> b]]></log4j:Message>\n</log4j:Event>`,
      ['[09:05:03] [Render thread/WARN]: a ]]> </log4j:Event>', '</log4j:Message> b'],
    ],
    ['a plain log that speaks of events stays', `[CHAT] ${head}`, [`[CHAT] ${head}`]],
    ['a broken event passes in the end', `${head}\nhalf`, [head, 'half']],
  ])('%s', (_, output, expected) => {
    expect(read(output)).toEqual(expected);
  });

  test('an event without an end does not grow for ever', () => {
    const parser = new Log4jEventParser();
    const mod = 'x'.repeat(1000);
    // Some two million characters go into an event that never ends, and nothing is flushed. The
    // parser must give up holding them and pass lines on by itself.
    const shown = Array.from({ length: 2000 }, () => parser.parseLine(`${head}${mod}`));
    expect(shown.flat().length).toBeGreaterThan(900);

    // The counterpart: a proper event with 260,000 characters is long but must still come out
    // whole, so the parser's limit can't be set below that.
    const list = Array.from({ length: 260 }, () => mod).join('\n');
    const event = `${head}<log4j:Message><![CDATA[${list}]]></log4j:Message></log4j:Event>`;
    expect(read(event)).toHaveLength(260);
  });
});
