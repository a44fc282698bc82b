// Runs on the Node.js of the machine, which may be older than the one the program needs:
// plain JavaScript, no packages.
import { spawn, spawnSync } from 'node:child_process';
import {
  existsSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
} from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { bringPackagesUpToDate, broughtNode, isRunningIn } from './packages.mjs';

export const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)));

/** The demo's own data folder, which is kept between runs. */
export const demoHome = process.env.TARNWICK_HOME ?? path.join(root, '.demo');

const isWindows = process.platform === 'win32';

/** The Node.js that the packages brought along. Where they have none, the machine's own must do. */
export function nodeFile() {
  return broughtNode(root)?.file ?? process.execPath;
}

/** The oldest Node.js that can run the back end's sources. */
const NEEDED_NODE = [24, 5];

/** @returns {never} */
export function fail(line) {
  console.error(line);
  process.exit(1);
}

/** Installs what must be there before anything else runs, or says what is missing. */
export async function prepare() {
  // `broughtNode` reads only the lock file, so this check works before anything is installed.
  if (!broughtNode(root) && !isNewEnough(process.versions.node)) {
    fail('The packages bring no Node.js for this machine. Install Node.js 24.5 or newer.');
  }
  await bringPackagesUpToDate(root).catch((error) => fail(error.message));
  // Looks for a browser only where it can install one: the program itself looks for one at its start.
  const canInstall = process.getuid?.() === 0 && isDebian();
  if (canInstall && missingBrowser()) installBrowser();
}

/** Returns the exit code; a signal counts as a failure. */
export function run(command, args, env = {}) {
  const { status, error } = spawnSync(command, args, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, ...env },
  });
  if (error) fail(error.message);
  return status ?? 1;
}

/** Runs the program in this process's place: signals reach it, and its exit code becomes this one's. */
export function become(command, args, env = {}) {
  const child = spawn(command, args, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, ...env },
  });
  passSignals(child);
  child.on('error', (error) => fail(error.message));
  child.on('exit', (code) => process.exit(code ?? 1));
}

/**
 * Sends the child each signal that asks this process to end. The child then ends in its own time.
 * On Windows the console itself signals both processes, and `kill` would end the child at once.
 */
export function passSignals(child) {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => isWindows || child.kill(signal));
  }
}

/** The built folders that a start needs, each with its sources. */
const PARTS = [
  {
    folder: 'dist/renderer',
    first: 'main.html',
    config: 'vite.config.ts',
    sources: ['renderer', 'bridge', 'resources'],
  },
  {
    folder: 'dist/main',
    first: 'entry.js',
    config: 'vite.main.config.ts',
    sources: ['main', 'bridge'],
  },
];

/**
 * Builds what is older than its sources, but not while a launcher runs whose folder is `home`: its open
 * windows would lose all pages that they haven't loaded yet.
 */
export async function build(home) {
  const outdated = PARTS.filter((part) => !isUpToDate(part));
  const canStart = PARTS.every((part) => existsSync(firstFile(part)));
  if (outdated.length > 0 && canStart && home && (await isRunningIn(home))) {
    console.log('Tarnwick is open already. Quit it first to start what has changed since.');
    return;
  }
  for (const part of outdated) buildPart(part);
}

function firstFile({ folder, first }) {
  return path.join(root, folder, first);
}

function isUpToDate(part) {
  const { config, sources } = part;
  const built = firstFile(part);
  return (
    existsSync(built) &&
    [...sources, config, 'package-lock.json'].every(
      (source) => newest(path.join(root, source)) < statSync(built).mtimeMs,
    )
  );
}

/** Builds into a new folder first, so that another `npm start` never finds half-built files. */
function buildPart(part) {
  const { folder, first, config } = part;
  const place = path.join(root, folder);
  const [incoming, outgoing] = ['new', 'old'].map((word) => `${place}.${word}-${process.pid}`);
  const vite = path.join(root, 'node_modules/vite/bin/vite.js');
  const options = ['--config', config, '--outDir', incoming, '--logLevel', 'warn', '--bypass-lock'];
  const begun = new Date();
  if (run(nodeFile(), [vite, 'build', ...options]) !== 0) {
    fail(`The program could not be built: ${folder}`);
  }
  // Dates the build to its beginning, so that sources saved during the build count as newer.
  utimesSync(path.join(incoming, first), begun, begun);
  try {
    // If another `npm start` has built this part meanwhile, its files stay: it already uses them.
    if (!isUpToDate(part)) {
      if (existsSync(place)) renameSync(place, outgoing);
      renameSync(incoming, place);
    }
  } catch (error) {
    // If another `npm start` put its files there at the same moment, those are used.
    if (!isUpToDate(part)) throw error;
  }
  for (const left of [incoming, outgoing]) rmSync(left, { recursive: true, force: true });
}

function isNewEnough(version) {
  const [major, minor] = version.split('.').map(Number);
  return major > NEEDED_NODE[0] || (major === NEEDED_NODE[0] && minor >= NEEDED_NODE[1]);
}

function newest(file) {
  const stat = statSync(file);
  if (!stat.isDirectory()) return stat.mtimeMs;
  return Math.max(stat.mtimeMs, ...readdirSync(file).map((name) => newest(path.join(file, name))));
}

/** Returns the program's own message if it finds no browser for its windows, else undefined. */
export function missingBrowser() {
  // The search needs the Node.js of the packages: this process may run on an older one.
  const search = [path.join(root, 'tools/find-browser.ts')];
  const { status, stderr } = spawnSync(nodeFile(), search, { encoding: 'utf8' });
  return status === 0 ? undefined : stderr.trim();
}

function installBrowser() {
  console.log('Installing Chromium, which draws the windows...');
  const options = {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  };
  spawnSync('apt-get', ['update', '-q'], options);
  spawnSync('apt-get', ['install', '-y', '-q', 'chromium'], options);
}

function isDebian() {
  try {
    return /^ID(_LIKE)?=.*debian/m.test(readFileSync('/etc/os-release', 'utf8'));
  } catch {
    return false;
  }
}
