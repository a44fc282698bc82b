/*
 * Times how long a launch through the game runner takes until the game reports its start, against
 * spawning the finished command directly. It first writes a complete installed game to disk, with
 * assets, libraries, a version, an instance and a Java runtime, then initializes the managers and
 * builds the command from them. In a round the command is started by hand, then twice through a
 * new runner. The end of a measurement comes from the game itself: its first output line carries
 * the time, from which the time of the request is subtracted.
 */
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import type { InstanceRecord } from '../../bridge/records/instances.ts';
import type { VersionJson } from '../../bridge/records/version-json.ts';
// Importing this module registers the installation manager, which a launch needs.
import '../../main/instances/install/installation-manager.ts';
import { getAccountManager } from '../../main/accounts/signin/account-manager.ts';
import { openNetwork } from '../../main/base/network/net-fetch.ts';
import {
  ASSETS_DIR,
  INSTANCES_DIR,
  INSTANCES_FILE,
  LIBRARIES_DIR,
  VERSIONS_DIR,
} from '../../main/core/paths.ts';
import { getJavaRuntimeManager } from '../../main/gamefiles/java/runtime-manager.ts';
import { LaunchCommandBuilder, type LaunchCommand } from '../../main/instances/launch/command.ts';
import { GameRunner, registerGameRunner } from '../../main/instances/launch/game-runner.ts';
import { getInstanceManager } from '../../main/instances/records/instance-manager.ts';
import { setPlatform } from '../../main/platform/current.ts';
import { RecordingPlatform } from '../../main/platform/recording.ts';
import { hashOf, jar } from '../../tests/services/archives.ts';
import { REAL_GAME_CLASS, REAL_GAME_FILE } from '../../tests/services/real-game.ts';

const ASSETS = 4000;
const LIBRARIES = 60;
const RUNTIME_FILES = 300;
const ROUNDS = 9;

const JAVA = process.env.JAVA_HOME ? `${process.env.JAVA_HOME}/bin/java` : '/usr/bin/java';
const COMPONENT = 'java-runtime-gamma';
const ID = 'bench';

/** Measures how long a launch takes until the game runs, against the same command run by hand. */
export async function run(): Promise<void> {
  openNetwork();
  setPlatform(new RecordingPlatform());
  await installEverything();
  // The instance record is on disk by now, and the later lookups of the instance by its id need
  // the manager to know it.
  await getInstanceManager().initialize();
  getAccountManager().loginOffline('Player');

  // Built once and outside the clock, so a start by hand pays for nothing but the process itself.
  const command = await buildCommand();
  const best = { plain: Infinity, first: Infinity, again: Infinity };
  const note = (name: keyof typeof best, ms: number): void => {
    best[name] = Math.min(best[name], ms);
  };
  // The three ways to start take turns, so that other programs slow down all of them alike.
  for (let round = 0; round < ROUNDS; round++) {
    note('plain', await startByHand(command));
    // A new runner has launched nothing yet, which makes its first launch the first of a session.
    // The second launch goes through the same runner and can profit from what it has kept.
    const runner = new GameRunner({ java: getJavaRuntimeManager() });
    registerGameRunner(() => runner);
    note('first', await launch(runner));
    note('again', await launch(runner));
  }
  const tell = (what: string, ms: number): void =>
    console.log(
      `${what}: ${(ms / best.plain).toFixed(2)} times the command by hand ` +
        `(${ms} ms, ${best.plain} ms)`,
    );
  tell('launch, the first of a session', best.first);
  tell('launch again', best.again);
}

async function launch(runner: GameRunner): Promise<number> {
  // Wall-clock time, because the end is reported by another process, and performance.now has a
  // different origin there.
  const requested = Date.now();
  await runner.launch(ID);
  // Waiting in steps of 5 ms doesn't blur the result, since the end is read from the log and not
  // from this loop. It keeps two games from running at once.
  while (runner.isRunning(ID)) await sleep(5);
  // Lets the program tidy up after the game, which would otherwise slow down the next round.
  await sleep(100);
  return startedAt(runner.getLogBuffer(ID)[0]) - requested;
}

async function startByHand({ executable, args, cwd, env }: LaunchCommand): Promise<number> {
  const requested = Date.now();
  // The output must be a pipe, as the start time is read from it. Errors go straight to this
  // process's own error stream.
  const game = spawn(executable, args, { cwd, env, stdio: ['ignore', 'pipe', 'inherit'] });
  const lines: string[] = [];
  // The loop ends when the game closes its output, so the next start doesn't overlap with this
  // one.
  for await (const line of createInterface(game.stdout)) lines.push(line);
  return startedAt(lines[0]) - requested;
}

/**
 * Takes the milliseconds from a line such as "Started at 1700000000000". The whole line must
 * match, so a warning that Java prints first makes the benchmark fail instead of giving a wrong
 * time. A missing line counts as empty and fails too.
 */
function startedAt(line: string | undefined): number {
  const time = /^Started at (\d+)$/.exec(line ?? '')?.[1];
  if (!time) throw new Error(`The game did not start: ${line}`);
  return Number(time);
}

/**
 * The exclamation marks hold only after the files were written, the instance manager was
 * initialized and the offline account was signed in. Call it after those steps.
 */
async function buildCommand(): Promise<LaunchCommand> {
  const instance = getInstanceManager().getInstance(ID)!;
  const version = await getInstanceManager().resolveInstanceVersion(ID);
  return new LaunchCommandBuilder({
    account: getAccountManager().getActiveAccount()!,
    version: version!,
    instance,
    javaPath: getJavaRuntimeManager().getExecutablePath(COMPONENT)!,
    gameDirectory: instance.directory,
    nativesDirectory: path.join(instance.directory, 'natives'),
  }).build();
}

/** Writes the files of an installed game. Its Java runtime only calls this machine's own Java. */
async function installEverything(): Promise<void> {
  // The same bytes serve as the client and as each library. The copies share a hash but are
  // separate files, so there are still 61 jars to handle.
  const client = await jar({ [REAL_GAME_FILE]: REAL_GAME_CLASS });
  const libraries = Array.from({ length: LIBRARIES }, (_, n) => {
    const file = `bench/library-${n}/1/library-${n}-1.jar`;
    // The hash and size that write returns are spread into the record, so the version file
    // describes exactly the bytes on disk.
    const artifact = { path: file, url: '', ...write(path.join(LIBRARIES_DIR, file), client) };
    return { name: `bench:library-${n}:1`, downloads: { artifact } };
  });
  const objects = Array.from({ length: ASSETS }, (_, n) => {
    // Random content gives the assets different hashes. As an object's file is named after its
    // hash, equal content would fall together into one file.
    const bytes = randomBytes(500);
    const hash = hashOf(bytes);
    // Objects lie in a folder named by the first two characters of their hash, so 4000 of them
    // spread over at most 256 folders.
    write(path.join(ASSETS_DIR, 'objects', hash.slice(0, 2), hash), bytes);
    return [`minecraft/sounds/${n}.ogg`, { hash, size: bytes.length }];
  });
  const index = JSON.stringify({ objects: Object.fromEntries(objects) });
  const version: VersionJson = {
    id: ID,
    type: 'release',
    mainClass: 'net.minecraft.client.main.Main',
    arguments: {
      game: ['--username', '${auth_player_name}', '--version', '${version_name}'],
      jvm: ['-cp', '${classpath}'],
    },
    libraries,
    assets: ID,
    assetIndex: { id: ID, url: '', ...write(path.join(ASSETS_DIR, `indexes/${ID}.json`), index) },
    javaVersion: { component: COMPONENT, majorVersion: 17 },
    downloads: {
      client: { url: '', ...write(path.join(VERSIONS_DIR, ID, `${ID}.jar`), client) },
    },
  };
  write(path.join(VERSIONS_DIR, ID, `${ID}.json`), JSON.stringify(version));
  const instance: InstanceRecord = {
    id: ID,
    name: 'Bench',
    type: 'custom',
    versionId: ID,
    gameType: 'vanilla',
    minecraftVersion: ID,
    directory: path.join(INSTANCES_DIR, ID),
    createdAt: new Date().toISOString(),
    playTime: 0,
  };
  mkdirSync(instance.directory, { recursive: true });
  write(INSTANCES_FILE, JSON.stringify({ instances: [instance] }));
  installRuntime();
}

/**
 * Writes a runtime folder and, next to it, a list with the SHA-1 of its files. The hashes come
 * from the written bytes, so list and folder agree; a change to one needs the other.
 */
function installRuntime(): void {
  const folder = getJavaRuntimeManager().getComponentDirectory(COMPONENT);
  const files = [
    ['bin/java', `#!/bin/sh\nexec "${JAVA}" "$@"\n`],
    ...Array.from({ length: RUNTIME_FILES }, (_, n) => [`lib/${n}`, randomBytes(50_000)] as const),
  ] as const;
  const lines = files.map(([name, content]) => {
    // A line of the list reads "lib/7 /#// " and then the hash in hex.
    return `${name} /#// ${write(path.join(folder, name), content).sha1}`;
  });
  // writeFileSync creates files without the right to execute, and the script couldn't be spawned
  // without it.
  chmodSync(path.join(folder, 'bin/java'), 0o755);
  // The empty last element ends the list with a line break.
  write(`${folder}.sha1`, ['# v1', ...lines, ''].join('\n'));
}

/**
 * Creates the parent folders and returns what the records need. The size counts bytes, not
 * characters. The cast only satisfies the overloads: Buffer.from takes a buffer as well, and
 * copies it.
 */
function write(file: string, content: string | Buffer): { sha1: string; size: number } {
  mkdirSync(path.dirname(file), { recursive: true });
  const bytes = Buffer.from(content as string);
  writeFileSync(file, bytes);
  return { sha1: hashOf(bytes), size: bytes.length };
}
