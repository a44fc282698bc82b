/*
 * Times `DownloadJob` against hand-written loops on the same 4000 files, served by a child process
 * on this computer. The list of files is computed here from the same noise that the server module
 * exports, so sizes and hashes are known before anything is fetched. Each round downloads and then
 * checks in both ways, and `tell` prints the best times as ratios.
 */
import { fork } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, mkdtemp, rename, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { request } from 'undici';
import { openNetwork } from '../../main/base/network/net-fetch.ts';
import { DownloadJob } from '../../main/gamefiles/downloads/job.ts';
import { DownloadTask } from '../../main/gamefiles/downloads/task.ts';
import { noise } from './servers/static-files.ts';

const FILES = 4000;
const TOTAL_BYTES = 170_000_000;
const AT_ONCE = 32;
const CHECKS_AT_ONCE = 8;
const ROUNDS = 7;

interface RemoteFile {
  url: string;
  /** Relative to the target folder. */
  path: string;
  size: number;
  sha1: string;
}

/** Measures how fast the program downloads and checks files, compared with plain loops. */
export async function run(): Promise<void> {
  const server = fork(path.join(import.meta.dirname, 'servers/static-files.ts'));
  const folder = await mkdtemp(path.join(tmpdir(), 'bench-download-'));
  try {
    // The first message of the child is its port; no address can be built before it arrives.
    const [port] = (await once(server, 'message')) as [number];
    await measure(describeFiles(`http://127.0.0.1:${port}`), folder);
  } finally {
    server.kill();
    await rm(folder, { recursive: true });
  }
}

async function measure(files: RemoteFile[], folder: string): Promise<void> {
  openNetwork();
  const best = { download: Infinity, plainDownload: Infinity, check: Infinity, stat: Infinity };
  const time = async (name: keyof typeof best, work: () => Promise<void>): Promise<void> => {
    const start = performance.now();
    await work();
    best[name] = Math.min(best[name], performance.now() - start);
  };
  // The program and the plain loops take turns, so that other programs slow down both alike.
  for (let round = 0; round < ROUNDS; round++) {
    // Both ways start without any files. This `rm` fails if the folder is missing, so each removal
    // relies on the step before it having created the folder.
    await rm(folder, { recursive: true });
    await time('plainDownload', () => plainDownload(files, folder));
    // Needs the files that the plain download has just written.
    await time('stat', () => plainStat(files, folder));
    await rm(folder, { recursive: true });
    await time('download', () => download(files, folder));
    // The same call again, now with every file in place, so it measures checking instead of
    // fetching.
    await time('check', () => download(files, folder));
  }
  tell(`download ${FILES} files`, best.download, 'a plain loop', best.plainDownload);
  tell(`check ${FILES} files`, best.check, 'a plain stat', best.stat);
}

/**
 * A ratio above 1 means that the program is slower than the baseline: 300 ms against 200 ms prints
 * 1.50.
 */
function tell(what: string, ours: number, baseline: string, plain: number): void {
  console.log(
    `${what}: ${(ours / plain).toFixed(2)} times ${baseline} ` +
      `(${ours.toFixed(0)} ms, ${plain.toFixed(0)} ms)`,
  );
}

/** Many small files and few large ones, in 256 folders. */
function describeFiles(server: string): RemoteFile[] {
  // The shares grow slowly, then steeply: 1 for the first file, about 4.6 for the middle one and
  // almost 1,100 for the last. Scaling by their sum then brings the total to `TOTAL_BYTES`, apart
  // from rounding.
  const shares = Array.from({ length: FILES }, (_, n) => Math.exp(7 * (n / FILES) ** 2.2));
  const sum = shares.reduce((total, share) => total + share, 0);
  return shares.map((share, n) => {
    const size = Math.round((share / sum) * TOTAL_BYTES);
    // Each file starts 100 bytes after the one before it, so the contents overlap but differ. The
    // address carries both numbers: file 3 is at `/300/` followed by its size.
    const start = n * 100;
    const sha1 = createHash('sha1')
      .update(noise.subarray(start, start + size))
      .digest('hex');
    return { url: `${server}/${start}/${size}`, path: `${sha1.slice(0, 2)}/${sha1}`, size, sha1 };
  });
}

async function download(files: RemoteFile[], folder: string): Promise<void> {
  const job = new DownloadJob();
  job.addFiles(
    files.map(
      ({ url, path: target, size, sha1 }) =>
        new DownloadTask(url, path.join(folder, target), size, 'asset', sha1),
    ),
  );
  const { success } = await job.downloadAll({ onProgress: () => {} });
  // Throwing here keeps the time of a failed run out of the results.
  if (!success) throw new Error('The download failed');
}

async function plainDownload(files: RemoteFile[], folder: string): Promise<void> {
  // Makes each folder once, up front, instead of once per file.
  const folders = new Set(files.map((file) => path.join(folder, path.dirname(file.path))));
  for (const each of folders) await mkdir(each, { recursive: true });
  await eachOf(files, AT_ONCE, async ({ url, path: target, sha1 }) => {
    const { body } = await request(url);
    const bytes = await body.bytes();
    if (createHash('sha1').update(bytes).digest('hex') !== sha1) throw new Error(`Wrong: ${url}`);
    const file = path.join(folder, target);
    // Renaming after the write means that a file under its final name is complete.
    await writeFile(`${file}.tmp`, bytes);
    await rename(`${file}.tmp`, file);
  });
}

function plainStat(files: RemoteFile[], folder: string): Promise<void> {
  return eachOf(files, CHECKS_AT_ONCE, async (file) => {
    await stat(path.join(folder, file.path));
  });
}

async function eachOf<T>(
  items: T[],
  atOnce: number,
  use: (item: T) => Promise<void>,
): Promise<void> {
  // All workers draw from this one iterator, so each item is used once. With 32 workers, items 0
  // to 31 start together and whoever finishes first takes item 32. Looping over `items` itself
  // would make every worker go through the whole list.
  const remaining = items.values();
  const work = async (): Promise<void> => {
    for (const item of remaining) await use(item);
  };
  await Promise.all(Array.from({ length: atOnce }, work));
}
