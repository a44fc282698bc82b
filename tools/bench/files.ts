/*
 * Times the program's own hashing and tree copying against loops over the runtime's calls, using a
 * generated folder of files. The entry point writes the files below a temporary folder, hands
 * pairs of functions to a shared timing loop, and removes the folder even if a step throws. Both
 * hashing variants and the plain copy go through a limiter of the same width, so the hash figures
 * differ by the work per file and not by concurrency. The timing loop keeps the fastest round of
 * either side and prints their ratio: below 1 means that the program's code was faster.
 */
import { createHash } from 'node:crypto';
import { copyFile, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { copyTrees, type CopiedTree } from '../../main/base/files/copy-trees.ts';
import { sha1File } from '../../main/base/files/hash.ts';
import { createLimiter } from '../../main/base/limiter.ts';

const FILES = 2000;
const AT_ONCE = 8;
const ROUNDS = 7;

/** Measures hashing and copying files of a game folder, against the plain runtime calls. */
export async function run(): Promise<void> {
  const folder = await mkdtemp(path.join(tmpdir(), 'bench-files-'));
  try {
    const files = await makeFiles(path.join(folder, 'source'));
    await compare('hash', {
      ours: () => forEach(files, sha1File),
      plain: () => forEach(files, plainSha1),
    });

    const tree = { source: path.join(folder, 'source'), destination: path.join(folder, 'target') };
    const entries = files.map((source): CopiedTree => {
      // The file paths begin with the source folder, so replacing its first occurrence moves them
      // below the target and keeps the subfolders.
      return { source, destination: source.replace(tree.source, tree.destination) };
    });
    // Before the first copy there is no target yet, and force keeps rm from throwing then.
    const clear = (): Promise<void> => rm(tree.destination, { recursive: true, force: true });
    await compare('copy', {
      before: clear,
      ours: () => copyTrees([tree]),
      plain: () => plainCopy(entries),
    });
  } finally {
    await rm(folder, { recursive: true });
  }
}

/** Mostly small files, some of the size of a mod, in folders of 50. */
async function makeFiles(folder: string): Promise<string[]> {
  const files: string[] = [];
  for (let n = 0; n < FILES; n++) {
    const file = path.join(folder, String(Math.floor(n / 50)), String(n));
    // The test for 100 must come first, because multiples of 100 are multiples of 10 too. File 300
    // gets 2 MB, file 310 gets 100 kB and file 311 gets 5311 bytes.
    const size = n % 100 === 0 ? 2_000_000 : n % 10 === 0 ? 100_000 : 5000 + n;
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, Buffer.alloc(size, n));
    files.push(file);
  }
  return files;
}

async function forEach(files: string[], use: (file: string) => Promise<unknown>): Promise<void> {
  const limit = createLimiter(AT_ONCE);
  await Promise.all(files.map((file) => limit(() => use(file))));
}

async function plainSha1(file: string): Promise<string> {
  return createHash('sha1')
    .update(await readFile(file))
    .digest('hex');
}

async function plainCopy(entries: CopiedTree[]): Promise<void> {
  // copyFile doesn't create parent folders, so they are made first. The set reduces 2000 files to
  // their 40 folders.
  const folders = new Set(entries.map(({ destination }) => path.dirname(destination)));
  await Promise.all(Array.from(folders, (folder) => mkdir(folder, { recursive: true })));
  const limit = createLimiter(AT_ONCE);
  await Promise.all(
    entries.map(({ source, destination }) => limit(() => copyFile(source, destination))),
  );
}

interface Candidates {
  before?: () => Promise<void>;
  ours: () => Promise<void>;
  plain: () => Promise<void>;
}

/** Compares the best of several runs. The two take turns, so that other programs slow down both alike. */
async function compare(name: string, { before, ours, plain }: Candidates): Promise<void> {
  const best = { ours: Infinity, plain: Infinity };
  for (let round = 0; round < ROUNDS; round++) {
    for (const [who, work] of Object.entries({ ours, plain }) as [
      'ours' | 'plain',
      typeof ours,
    ][]) {
      // Clearing happens before the clock starts, so it doesn't count, and a copy doesn't meet the
      // files of the previous one.
      await before?.();
      const start = performance.now();
      await work();
      best[who] = Math.min(best[who], performance.now() - start);
    }
  }
  const ratio = (best.ours / best.plain).toFixed(2);
  console.log(
    `${name} ${FILES} files: ${ratio} times the plain calls ` +
      `(${best.ours.toFixed(0)} ms, ${best.plain.toFixed(0)} ms)`,
  );
}
