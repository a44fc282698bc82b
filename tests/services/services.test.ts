/*
 * Starts the services once, then checks that what they name can really be fetched. The first test
 * walks the game's documents from two manifests, the second compares the files of two content
 * platforms, and the third unpacks a Java archive and runs it on a plan. They share `services` and
 * the temporary `folder`, which exist only between `beforeAll` and `afterAll`.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import * as tar from 'tar';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServices, type Services } from './all.ts';
import { hashOf, type FileRecord } from './archives.ts';
import { javaArchive } from './java-runtimes.ts';

let services: Services;
let folder: string;

beforeAll(async () => {
  services = await startServices();
  folder = mkdtempSync(path.join(tmpdir(), 'services-'));
});

afterAll(async () => {
  await services.stop();
  rmSync(folder, { recursive: true });
});

/** Every record of a file, at any depth. */
function fileRecords(value: unknown): FileRecord[] {
  if (typeof value !== 'object' || value === null) return [];
  const record = value as Partial<FileRecord>;
  // An object counts only if both `url` and `sha1` are non-empty; `size` may be missing. Its own
  // values are searched either way, so records inside records are found too.
  const own = record.url && record.sha1 ? [record as FileRecord] : [];
  return [...own, ...Object.values(value).flatMap(fileRecords)];
}

test("every file that the game's documents name is there, with its hash and size", async () => {
  const { VANILLA_MANIFEST_URL, JAVA_RUNTIME_MANIFEST_URL } = services.endpoints;
  const open = [VANILLA_MANIFEST_URL!, JAVA_RUNTIME_MANIFEST_URL!];
  const seen = new Set<string>();
  // `open` is a stack of JSON documents still to read. Files ending in `.json` are pushed onto it
  // below, so indexes are followed to any depth, while `seen` keeps shared or circular references
  // from being fetched again.
  for (let address = open.pop(); address; address = open.pop()) {
    const document: unknown = await (await fetch(address)).json();
    for (const { url, sha1, size } of fileRecords(document)) {
      if (seen.has(url)) continue;
      seen.add(url);
      const response = await fetch(url);
      const bytes = Buffer.from(await response.arrayBuffer());
      // The address is part of the comparison only so that a failure shows which file is wrong.
      expect([url, hashOf(bytes)]).toEqual([url, sha1]);
      if (size !== undefined) expect(bytes).toHaveLength(size);
      if (url.endsWith('.json')) open.push(url);
    }
  }
  // Without a lower bound, a walk that found no records at all would pass.
  expect(seen.size).toBeGreaterThan(40);
});

test('every file that the content platforms name is there, the same on both', async () => {
  const { modrinth, curseforge } = services;
  const read = async <T>(address: string, init?: RequestInit): Promise<T> =>
    (await (await fetch(address, init)).json()) as T;
  const checked = async (url: string, sha1: string, init?: RequestInit): Promise<string> => {
    const bytes = Buffer.from(await (await fetch(url, init)).arrayBuffer());
    expect([url, hashOf(bytes)]).toEqual([url, sha1]);
    return sha1;
  };

  const found = await read<{ hits: { slug: string }[] }>(`${modrinth.url}/v2/search?limit=100`);
  const versions = await Promise.all(
    found.hits.map(({ slug }) =>
      read<{ files: [{ url: string; hashes: { sha1: string } }] }[]>(
        `${modrinth.url}/v2/project/${slug}/version`,
      ),
    ),
  );
  // These are promises of hashes: the downloads start here and run together, and the count below
  // needs none of them to have finished. The first file stands for its version.
  const here = versions.flat().map(({ files: [file] }) => checked(file.url, file.hashes.sha1));
  expect(here.length).toBeGreaterThan(100);

  const withKey = { headers: { 'x-api-key': curseforge.apiKey } };
  type File = { downloadUrl: string | null; hashes: [{ value: string }] };
  const { data } = await read<{ data: { latestFiles: [File] }[] }>(
    `${curseforge.url}/v1/mods/search?gameId=432`,
    withKey,
  );
  // A file without a download address is left out, as there is nothing to fetch.
  const there = data.flatMap(({ latestFiles: [{ downloadUrl, hashes }] }) =>
    downloadUrl ? [checked(downloadUrl, hashes[0].value, withKey)] : [],
  );
  const onModrinth = new Set(await Promise.all(here));
  // The hash identifies a file across platforms, since its addresses differ.
  const onBoth = (await Promise.all(there)).filter((sha1) => onModrinth.has(sha1));
  expect(onBoth.length).toBeGreaterThan(30);
});

test('the tiny Java tells how it was started and does what its plan says', async () => {
  const game = path.join(folder, 'game');
  mkdirSync(game);
  writeFileSync(path.join(folder, 'java.tar.gz'), javaArchive('17.0.10+7'));
  await tar.extract({ file: path.join(folder, 'java.tar.gz'), cwd: folder });
  const plan = {
    lines: ['[main/INFO]: hello'],
    files: { 'crash-reports/a.txt': 'x' },
    exitCode: 3,
  };
  // The plan must be there before the start: without it the program plays its usual game, which
  // stays for 120 seconds.
  writeFileSync(path.join(game, 'tiny-game.json'), JSON.stringify(plan));

  const args = ['-Xmx1G', '-cp', 'a.jar', 'net.minecraft.client.main.Main', '--username', 'Ann'];
  const java = spawn(path.join(folder, 'jdk-17.0.10+7-jre/bin/java'), args, {
    cwd: game,
    env: { ...process.env, INSTANCE: 'yes' },
  });
  // Listens before the output is read, because the process may exit during that wait and the event
  // comes only once.
  const ended = new Promise((resolve) => java.once('exit', resolve));
  expect(await text(java.stdout)).toBe('[main/INFO]: hello\n');
  expect(await ended).toBe(3);
  expect(readFileSync(path.join(game, 'crash-reports/a.txt'), 'utf8')).toBe('x');
  const run = JSON.parse(readFileSync(path.join(game, 'tiny-game-run.json'), 'utf8')) as object;
  // A partial match, as the record also holds the inherited environment, the working folder and
  // the process id.
  expect(run).toMatchObject({ args, env: { INSTANCE: 'yes' } });
});
