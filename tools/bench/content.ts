/*
 * Times how `ContentManager` lists a folder of 400 generated files, relative to simply reading and
 * hashing them. Each round drops the caches and then runs the plain way, a first listing and a
 * second one that can use what the first left behind. The best time of each way over all rounds
 * goes into the printed ratios.
 */
import { createHash, randomBytes } from 'node:crypto';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { InstanceRecord } from '../../bridge/records/instances.ts';
import { createLimiter } from '../../main/base/limiter.ts';
import { removeContentCaches } from '../../main/content/manager/content-caches.ts';
import { ContentManager } from '../../main/content/manager/content-manager.ts';
import { curseforgeFingerprintBuffer } from '../../main/content/platforms/curseforge-fingerprint.ts';
import type { ContentPlatforms } from '../../main/content/platforms/platform-client.ts';
import { provideInstances, type Instances } from '../../main/core/registry.ts';

const MODS = 400;
const AT_ONCE = 8;
const ROUNDS = 5;
const ID = 'bench';

/** Measures listing many mods with their hashes, against plain reading and hashing. */
export async function run(): Promise<void> {
  const directory = await mkdtemp(path.join(tmpdir(), 'bench-content-'));
  try {
    const mods = await makeMods(path.join(directory, 'mods'));
    // Only these two members are provided; a listing that called another one would fail.
    const instances: Partial<Instances> = {
      getInstance: () => ({ id: ID, directory }) as InstanceRecord,
      getManifestPath: () => path.join(directory, 'manifest.json'),
    };
    provideInstances(() => instances as Instances);
    const manager = new ContentManager({ platforms: UNKNOWING });
    const list = async (): Promise<void> => {
      const { unmanagedContent } = await manager.syncWithDisk(ID);
      // An incomplete listing would look fast, so it ends the benchmark instead of being timed.
      // All files count as unmanaged, since the platforms below know none.
      if (unmanagedContent.length !== MODS) throw new Error('Some mods are not listed');
    };

    const best = { plain: Infinity, first: Infinity, second: Infinity };
    for (let round = 0; round < ROUNDS; round++) {
      // Must come before each round, or `first` would find the caches of the round before and
      // measure the same as `second`.
      removeContentCaches(ID);
      // The three ways take turns, so that other programs slow down all of them alike.
      for (const [who, work] of [
        ['plain', () => hashPlainly(mods)],
        ['first', list],
        ['second', list],
      ] as const) {
        const start = performance.now();
        await work();
        // Keeps the minimum, because other programs can only add time to a run.
        best[who] = Math.min(best[who], performance.now() - start);
      }
    }
    for (const who of ['first', 'second'] as const) {
      const ratio = (best[who] / best.plain).toFixed(2);
      console.log(
        `${who} listing of ${MODS} mods: ${ratio} times the plain reading and hashing ` +
          `(${best[who].toFixed(0)} ms, ${best.plain.toFixed(0)} ms)`,
      );
    }
  } finally {
    await rm(directory, { recursive: true });
  }
}

async function makeMods(folder: string): Promise<string[]> {
  await mkdir(folder);
  const mods: string[] = [];
  for (let n = 0; n < MODS; n++) {
    // Multiples of 20 are also multiples of 5, so they must be tested first. This gives 20 files
    // of 8 MB, 60 of 1.5 MB and 320 between 200,500 bytes (`mod-1`) and 399,500 bytes (`mod-399`),
    // about 346 MB in all.
    const size = n % 20 === 0 ? 8_000_000 : n % 5 === 0 ? 1_500_000 : 200_000 + 500 * n;
    const file = path.join(folder, `mod-${n}.jar`);
    // Random bytes give every file hashes of its own. They are not valid archives.
    await writeFile(file, randomBytes(size));
    mods.push(file);
  }
  return mods;
}

async function hashPlainly(files: string[]): Promise<void> {
  // Whole files are held in memory, so the limit also bounds that: eight of the largest are 64 MB.
  const limit = createLimiter(AT_ONCE);
  const hash = async (file: string): Promise<string[]> => {
    const bytes = await readFile(file);
    const digests = ['sha1', 'sha512'].map((name) => createHash(name).update(bytes).digest('hex'));
    return [...digests, String(curseforgeFingerprintBuffer(bytes))];
  };
  await Promise.all(files.map((file) => limit(() => hash(file))));
}

/** Platforms that know no mod: asking the real ones would measure the network. */
const UNKNOWING = {
  modrinth: { batchGetVersionsFromHashes: async () => new Map() },
  curseforge: { matchFingerprints: async () => new Map() },
} as unknown as ContentPlatforms;
