import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { StandIn, type Trouble } from '../../../tests/services/server.ts';
import { streamToFileWithRetry } from './stream-to-file.ts';

/**
 * Keeps the waits between attempts at about a millisecond, so that tests with retries stay fast.
 */
const QUICK = { baseDelayMs: 1, maxDelayMs: 1 };
const CONTENT = Buffer.alloc(300_000, 'tarnwick');

let service: StandIn;
let folder: string;

beforeEach(async () => {
  service = await new StandIn('files').start();
  service.get('/file.jar', CONTENT);
  folder = mkdtempSync(path.join(tmpdir(), 'download-'));
  writeFileSync(path.join(folder, 'file.jar'), 'old');
});

afterEach(async () => {
  await service.stop();
  rmSync(folder, { recursive: true });
});

function download(options: Parameters<typeof streamToFileWithRetry>[2] = {}) {
  const destination = path.join(folder, 'file.jar');
  return streamToFileWithRetry(`${service.url}/file.jar`, destination, { ...QUICK, ...options });
}

test('a download replaces the file when it is complete, and reports its progress', async () => {
  const reports: [number, number][] = [];
  const { bytes } = await download({ onProgress: (...report) => reports.push(report) });
  expect(bytes).toBe(CONTENT.length);
  expect(reports.at(-1)).toEqual([CONTENT.length, CONTENT.length]);
  expect(readFileSync(path.join(folder, 'file.jar')).equals(CONTENT)).toBe(true);
  expect(readdirSync(folder)).toEqual(['file.jar']);
});

// The errors are matched in part, so a case names only what matters to it. An empty answer has
// neither received nor promised bytes, hence `0/?`; a connection cut after 1000 bytes gives
// `1000/300000`. A 404 ends after one attempt, since another would not help.
test.each<[string, Trouble, object]>([
  [
    'a broken connection',
    { cutAfterBytes: 1000 },
    { kind: 'offline', message: `Incomplete download: 1000/${CONTENT.length} bytes`, attempts: 2 },
  ],
  ['an empty answer', { body: '' }, { kind: 'offline', message: 'Incomplete download: 0/? bytes' }],
  [
    'a silent connection',
    { stallAfterBytes: 1000 },
    { kind: 'timeout', message: 'Stalled - no data received', attempts: 2 },
  ],
  ['a silent server', 'hang', { kind: 'timeout', message: 'Stalled - no data received' }],
  ['a missing file', { status: 404 }, { kind: 'http-4xx', attempts: 1 }],
])(
  '%s is retried where that helps, and leaves the old file alone',
  async (_name, trouble, error) => {
    // Without a count the trouble lasts, so the second attempt meets it too.
    service.trouble('/file.jar', trouble);
    // Short only where a silent server must time out: a busy machine may be slow to answer.
    const patience = 'kind' in error && error.kind === 'timeout' ? 100 : 20_000;
    const options = { maxAttempts: 2, idleTimeoutMs: patience, headersTimeoutMs: patience };
    const pending = download(options);
    await expect(pending).rejects.toMatchObject(error);
    expect(readdirSync(folder)).toEqual(['file.jar']);
    expect(readFileSync(path.join(folder, 'file.jar'), 'utf8')).toBe('old');
  },
);

test('a download can be cancelled while it runs', async () => {
  // The stall keeps the transfer open after 1000 bytes, so the abort from the first progress
  // report comes before the end.
  service.trouble('/file.jar', { stallAfterBytes: 1000 });
  const caller = new AbortController();
  const pending = download({ signal: caller.signal, onProgress: () => caller.abort() });
  await expect(pending).rejects.toMatchObject({ kind: 'aborted', attempts: 1 });
  expect(readdirSync(folder)).toEqual(['file.jar']);
});

test('a download with a known hash goes on where an earlier one ended', async () => {
  const ranges = () => service.requests.map(({ headers }) => headers.range);
  const options = { sha512: createHash('sha512').update(CONTENT).digest('hex'), maxAttempts: 2 };
  // Each trouble holds for one request. The first attempt keeps its 1000 bytes, the second asks
  // for the rest and gets a 503, and with two attempts used up the call fails.
  service.trouble('/file.jar', { cutAfterBytes: 1000 }, 1);
  service.trouble('/file.jar', { status: 503 }, 1);
  await expect(download(options)).rejects.toMatchObject({ kind: 'http-5xx' });
  expect(ranges()).toEqual([undefined, 'bytes=1000-']);

  // A separate call finds the kept 1000 bytes and asks only for what follows. The whole content
  // must then match, which shows that the two parts were joined correctly.
  await download(options);
  expect(ranges().at(-1)).toBe('bytes=1000-');
  expect(readFileSync(path.join(folder, 'file.jar')).equals(CONTENT)).toBe(true);
  expect(readdirSync(folder)).toEqual(['file.jar']);
});

test('a download with another hash than expected is refused', async () => {
  const pending = download({ sha512: 'another' });
  await expect(pending).rejects.toThrow('Hash mismatch: expected another, got ');
  // A wrong hash is thrown on as it is instead of becoming a `FetchError`, and no second attempt
  // follows.
  expect(service.requests).toHaveLength(1);
  expect(readFileSync(path.join(folder, 'file.jar'), 'utf8')).toBe('old');
  expect(readdirSync(folder)).toEqual(['file.jar']);
});
