/*
 * Plays the browser's part against PageDownloads: a file is put in the download folder, and the
 * events of a download are then passed in by hand. Each test checks what ends up at the target and
 * what the recorded dialogs told the player.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { until } from '../../tests/until.ts';
import { PageDownloads } from './downloads.ts';
import { RecordingPlatform } from './recording.ts';

let folder: string;
let fetched: string;
/**
 * Shared by all the tests, so the recorded messages are emptied before each one.
 */
const { dialogs } = new RecordingPlatform();

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'offered-'));
  fetched = path.join(folder, 'downloads');
  mkdirSync(fetched);
  dialogs.messages.length = 0;
});
afterEach(() => rmSync(folder, { recursive: true }));

/** A page offers a file, and the player chooses where it goes, or cancels. */
async function offer(target: string | undefined, state = 'completed'): Promise<void> {
  const downloads = new PageDownloads({ profileDir: () => folder, dialogs });
  writeFileSync(path.join(fetched, 'guid'), 'all of the log');
  // Without a target no answer is queued, which stands for cancelling.
  if (target) dialogs.saveAnswers.push(target);
  downloads.receive('Browser.downloadWillBegin', { guid: 'guid', suggestedFilename: 'log.txt' });
  downloads.receive('Browser.downloadProgress', { guid: 'guid', state: 'inProgress' });
  downloads.receive('Browser.downloadProgress', { guid: 'guid', state });
  // receive() returns no promise, so the removal of the fetched file marks the end. It comes after
  // the copy, so the target can be read from then on.
  await until(() => expect(readdirSync(fetched)).toEqual([]));
}

it('a file that a page offers is saved where the player wants it', async () => {
  const target = path.join(folder, 'log.txt');
  await offer(target);
  expect(readFileSync(target, 'utf8')).toBe('all of the log');
  await offer(undefined);
  expect(dialogs.messages).toEqual([]);
});

it.each([
  ['its folder is missing', 'missing/log.txt', 'completed'],
  ['the browser has not fetched it', 'log.txt', 'canceled'],
])('the player is told when a file can’t be saved: %s', async (_, name, state) => {
  await offer(path.join(folder, name), state);
  // The message follows the removal that offer() waits for, so it needs a wait of its own.
  await until(() => expect(dialogs.messages).toMatchObject([{ type: 'error' }]));
});
