import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { StandIn, type Trouble } from '../../../tests/services/server.ts';
import { streamToFileWithRetry } from './stream-to-file.ts';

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

test('replaces the file when all has arrived, and tells how far it is', async () => {
  const reports: [number, number][] = [];
  const { bytes } = await download({ onProgress: (...report) => reports.push(report) });
  expect(bytes).toBe(CONTENT.length);
  expect(reports.at(-1)).toEqual([CONTENT.length, CONTENT.length]);
  expect(readFileSync(path.join(folder, 'file.jar')).equals(CONTENT)).toBe(true);
  expect(readdirSync(folder)).toEqual(['file.jar']);
});

test.each<[string, Trouble, object]>([
  [
    'a broken connection',
    { cutAfterBytes: 1000 },
    { kind: 'offline', message: `Incomplete download: 1000/${CONTENT.length} bytes`, attempts: 2 },
  ],
  ['no content', { body: '' }, { kind: 'offline', message: 'Incomplete download: 0/? bytes' }],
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
    service.trouble('/file.jar', trouble);
    // A busy machine may be slow to answer, which only the silent ones may fail by.
    const patience = 'kind' in error && error.kind === 'timeout' ? 100 : 20_000;
    const options = { maxAttempts: 2, idleTimeoutMs: patience, headersTimeoutMs: patience };
    const pending = download(options);
    await expect(pending).rejects.toMatchObject(error);
    expect(readdirSync(folder)).toEqual(['file.jar']);
    expect(readFileSync(path.join(folder, 'file.jar'), 'utf8')).toBe('old');
  },
);

test('can be cancelled while it streams', async () => {
  service.trouble('/file.jar', { stallAfterBytes: 1000 });
  const caller = new AbortController();
  const pending = download({ signal: caller.signal, onProgress: () => caller.abort() });
  await expect(pending).rejects.toMatchObject({ kind: 'aborted', attempts: 1 });
  expect(readdirSync(folder)).toEqual(['file.jar']);
});

test('goes on where an earlier call ended when a hash proves the whole', async () => {
  const ranges = () => service.requests.map(({ headers }) => headers.range);
  const options = { sha512: createHash('sha512').update(CONTENT).digest('hex'), maxAttempts: 2 };
  service.trouble('/file.jar', { cutAfterBytes: 1000 }, 1);
  service.trouble('/file.jar', { status: 503 }, 1);
  await expect(download(options)).rejects.toMatchObject({ kind: 'http-5xx' });
  expect(ranges()).toEqual([undefined, 'bytes=1000-']);

  await download(options);
  expect(ranges().at(-1)).toBe('bytes=1000-');
  expect(readFileSync(path.join(folder, 'file.jar')).equals(CONTENT)).toBe(true);
  expect(readdirSync(folder)).toEqual(['file.jar']);
});

test('never takes another file than the hash tells', async () => {
  const pending = download({ sha512: 'another' });
  await expect(pending).rejects.toThrow('Hash mismatch: expected another, got ');
  expect(service.requests).toHaveLength(1);
  expect(readFileSync(path.join(folder, 'file.jar'), 'utf8')).toBe('old');
  expect(readdirSync(folder)).toEqual(['file.jar']);
});
