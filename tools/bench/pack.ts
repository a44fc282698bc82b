/*
 * Times the installation of a generated modpack against a plain loop that downloads, checks,
 * flushes and unpacks the same files, then times exports of two sizes. The mods are slices of a
 * fixed noise buffer. A second process serves them, and because both processes derive the same
 * noise, their hashes can be computed here without fetching anything. Setup has an order: the
 * server must have sent its port before the mods can be described, and the mods must be described
 * before the pack can be written.
 */
import { fork } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, mkdtemp, open, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { request } from 'undici';
import type { ModpackInstallRequest } from '../../bridge/records/installation.ts';
import type { InstanceRecord } from '../../bridge/records/instances.ts';
import { ZipArchive } from '../../main/base/files/zip-archive.ts';
import { writeZip, type ZipWriteEntry } from '../../main/base/files/zip-write.ts';
import { createLimiter } from '../../main/base/limiter.ts';
import { openNetwork } from '../../main/base/network/net-fetch.ts';
import type { MrpackFile } from '../../main/content/packs/mrpack-index.ts';
import { replaceEndpoints } from '../../main/core/endpoints.ts';
import { getInstallationManager } from '../../main/instances/install/installation-manager.ts';
// Importing this module registers the game runner, which an installation needs.
import '../../main/instances/launch/game-runner.ts';
import { writeTarnpack } from '../../main/instances/packs/export-pack.ts';
import { getInstanceManager } from '../../main/instances/records/instance-manager.ts';
import { setPlatform } from '../../main/platform/current.ts';
import { RecordingPlatform } from '../../main/platform/recording.ts';
import { startServices } from '../../tests/services/all.ts';
import { noise } from './servers/static-files.ts';

const MODS = 200;
const OVERRIDES = 2000;
const DOWNLOADS_AT_ONCE = 6;
const FLUSHES_AT_ONCE = 2;
const WRITES_AT_ONCE = 16;
const ROUNDS = 7;
/**
 * The order matters: the report divides the time per file of the second count by that of the
 * first.
 */
const EXPORTED = [5000, 20_000];

/** Measures installing a modpack against a plain loop that does the same. Then measures exports. */
export async function run(): Promise<void> {
  // In a process of its own, the server doesn't compete for the event loop that is being measured.
  const server = fork(path.join(import.meta.dirname, 'servers/static-files.ts'));
  const services = await startServices();
  const folder = await mkdtemp(path.join(tmpdir(), 'bench-pack-'));
  try {
    // The first message of the server is its port, which the system picked.
    const [port] = (await once(server, 'message')) as [number];
    openNetwork();
    // From here on, the program's requests go to the local services instead of the public ones.
    // This comes before the manager is initialized and before the first installation.
    replaceEndpoints(services.endpoints);
    setPlatform(new RecordingPlatform());
    await getInstanceManager().initialize();
    const mods = describeMods(`http://127.0.0.1:${port}`);
    const pack = path.join(folder, 'bench.mrpack');
    await writePack(pack, mods);
    await measureInstallation(pack, mods, path.join(folder, 'plain'));
    await measureExport(folder);
  } finally {
    server.kill();
    await services.stop();
    await rm(folder, { recursive: true });
  }
}

async function measureInstallation(pack: string, mods: MrpackFile[], plainFolder: string) {
  const best = { pack: Infinity, plain: Infinity };
  const time = async (name: keyof typeof best, work: () => Promise<void>): Promise<void> => {
    const start = performance.now();
    await work();
    best[name] = Math.min(best[name], performance.now() - start);
  };
  // The first installation also brings the game's own files, and doesn't count. The pack and the plain
  // loop take turns, so that other programs slow down both alike.
  for (let round = 0; round <= ROUNDS; round++) {
    // The loop runs one round more than ROUNDS, and here the pack's time of round 0 is dropped.
    // The plain loop doesn't install the game's own files, so its first time may stay.
    if (round === 1) best.pack = Infinity;
    await time('pack', () => installPack(pack));
    // Deleting is outside the clock. It makes the next round install under the same id from
    // nothing.
    await getInstanceManager().deleteInstance('bench');
    await time('plain', () => installPlainly(pack, mods, plainFolder));
    await rm(plainFolder, { recursive: true });
  }
  const ratio = (best.pack / best.plain).toFixed(2);
  console.log(
    `install a pack of ${MODS} mods and ${OVERRIDES} other files: ${ratio} times a plain loop ` +
      `(${best.pack.toFixed(0)} ms, ${best.plain.toFixed(0)} ms)`,
  );
}

async function installPack(localFilePath: string): Promise<void> {
  const wanted: ModpackInstallRequest = {
    instanceId: 'bench',
    localFilePath,
    filename: 'bench.mrpack',
    projectName: 'Bench',
    projectId: 'local:bench',
    versionId: 'local:bench',
    source: 'modrinth',
  };
  const result = await getInstallationManager().installModpack(wanted);
  // A failure comes back as a result and not as an exception. Without this check, an installation
  // that broke off early would count as a very fast one.
  if (!result.success) throw new Error(result.error);
}

/**
 * Does its work in two stages: first the mods, then the entries of the archive. The paths of the
 * entries are kept as they are, so the files land below "overrides" in the folder.
 */
async function installPlainly(pack: string, mods: MrpackFile[], folder: string): Promise<void> {
  await mkdir(path.join(folder, 'mods'), { recursive: true });
  const fetching = createLimiter(DOWNLOADS_AT_ONCE);
  // A download keeps its place among the six while it waits for one of the two flushes, so slow
  // flushes hold back new downloads too.
  const flushing = createLimiter(FLUSHES_AT_ONCE);
  await Promise.all(
    mods.map((mod) =>
      fetching(async () => {
        const bytes = await (await request(mod.downloads[0]!)).body.bytes();
        const sha512 = createHash('sha512').update(bytes).digest('hex');
        if (sha512 !== mod.hashes.sha512) throw new Error(`Wrong: ${mod.path}`);
        // The handle closes when this callback ends, which is after the flush below, and also when
        // writing throws.
        await using file = await open(path.join(folder, mod.path), 'w');
        await file.writeFile(bytes);
        await flushing(() => file.sync());
      }),
    ),
  );
  await using archive = await ZipArchive.open(pack);
  const folders = new Set(archive.entries.map(({ name }) => path.dirname(name)));
  // writeFile doesn't create folders, so they must exist before the entries are written. For the
  // index at the top of the archive, dirname gives ".", which is the target folder itself.
  for (const each of folders) await mkdir(path.join(folder, each), { recursive: true });
  const writing = createLimiter(WRITES_AT_ONCE);
  await Promise.all(
    archive.entries.map((entry) =>
      writing(async () => writeFile(path.join(folder, entry.name), await archive.read(entry))),
    ),
  );
}

function describeMods(server: string): MrpackFile[] {
  return Array.from({ length: MODS }, (_, n) => {
    // The cube makes many mods small and few large: mod 0 has 100,000 bytes, mod 100 has 337,500
    // and mod 199 about 1.97 million. The last slice ends near 2.17 million, well within the 8 MiB
    // of noise. Raising the numbers must keep it so, because subarray shortens a slice at the end
    // without an error.
    const [start, fileSize] = [n * 1000, 100_000 + Math.round(1_900_000 * (n / MODS) ** 3)];
    // Slices overlap but start 1000 bytes apart, so the mods differ in content and hash.
    const bytes = noise.subarray(start, start + fileSize);
    const hashOf = (name: string): string => createHash(name).update(bytes).digest('hex');
    return {
      path: `mods/mod-${n}.jar`,
      hashes: { sha1: hashOf('sha1'), sha512: hashOf('sha512') },
      downloads: [`${server}/${start}/${fileSize}`],
      fileSize,
    };
  });
}

/** Writes a modpack with many small configuration files in many folders. */
async function writePack(file: string, files: MrpackFile[]): Promise<void> {
  const index = {
    formatVersion: 1,
    game: 'minecraft',
    versionId: '1',
    name: 'Bench',
    files,
    dependencies: { minecraft: '1.20.4' },
  };
  const overrides = Array.from({ length: OVERRIDES }, (_, n): ZipWriteEntry => {
    // Files have 1 to 400 lines: file 0 has one, file 399 has 400, and file 400 has one again.
    const data = Buffer.from(`value ${n}\n`.repeat(1 + (n % 400)));
    return { kind: 'data', data, dest: `overrides/config/${n % 50}/${n}.toml` };
  });
  const data = Buffer.from(JSON.stringify(index));
  await writeZip([{ kind: 'data', data, dest: 'modrinth.index.json' }, ...overrides], file);
}

/** Exports few files and many: the time for each file must not grow with their number. */
async function measureExport(folder: string): Promise<void> {
  const times: number[] = [];
  for (const count of EXPORTED) {
    // Borrows the record of an existing instance and points it at a generated folder. The copy is
    // passed straight to the export and isn't added to the manager.
    const instance: InstanceRecord = {
      ...getInstanceManager().getInstance('latest-release')!,
      type: 'custom',
      directory: path.join(folder, String(count)),
    };
    for (let n = 0; n < count; n++) {
      const file = path.join(instance.directory, 'config', String(n % 100), String(n));
      // The first 100 files fall into 100 different folders, so they create each folder that the
      // later ones use.
      if (n < 100) await mkdir(path.dirname(file), { recursive: true });
      await writeFile(file, `value ${n}\n`.repeat(100));
    }
    const options = { name: 'Bench', selectedPaths: ['config'] };
    let best = Infinity;
    for (let round = 0; round < 3; round++) {
      const start = performance.now();
      const result = await writeTarnpack(instance, path.join(folder, 'out.tarnpack'), options);
      if (!result.success) throw new Error(result.error);
      best = Math.min(best, performance.now() - start);
    }
    // Kept in milliseconds per file; the report multiplies by 1000 to show microseconds.
    times.push(best / count);
  }
  // The defaults only satisfy the type checker, as the loop has pushed one time for each of the
  // two counts.
  const [few = 0, many = 0] = times;
  console.log(
    `export ${EXPORTED[1]} files: ${(many / few).toFixed(2)} times as long for each as of ` +
      `${EXPORTED[0]} (${(many * 1000).toFixed(0)} µs, ${(few * 1000).toFixed(0)} µs)`,
  );
}
