// Plain JavaScript without packages, as prepare.mjs tells.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import path from 'node:path';
import { USER_DATA_DIR } from '../main/core/user-data-dir.js';

/** Packages for Linux may be made for one of its two C libraries. */
const LIBC =
  process.platform === 'linux' &&
  (process.report.getReport().header.glibcVersionRuntime ? 'glibc' : 'musl');

/** Installs what is missing or outdated in the folder of the sources. Throws when that can't be done. */
export async function bringPackagesUpToDate(root) {
  // What npm notes at the end of an installation.
  const installedFile = path.join(root, 'node_modules/.package-lock.json');
  if (areUpToDate(wantedPackages(root), readPackages(installedFile))) return;
  // It would lose the files that it runs on.
  const homes = [USER_DATA_DIR, path.join(root, '.demo')];
  if (existsSync(installedFile) && (await Promise.all(homes.map(isRunningIn))).includes(true)) {
    throw new Error(
      'Some packages are outdated. Quit Tarnwick first, so that they can be replaced.',
    );
  }
  console.log('Installing packages...');
  // One that is broken off is completed the next time.
  rmSync(installedFile, { force: true });
  const options = ['--no-save', '--no-audit', '--no-fund', '--loglevel=error'];
  if (npm(root, ['install', ...options]) !== 0) {
    throw new Error('The packages could not be installed.');
  }
}

/** The Node.js among the packages, on which they run. There is none for some systems. */
export function broughtNode(root) {
  const found = Object.entries(wantedPackages(root)).find(
    ([, description]) => description.bin?.node && isForThisSystem(description),
  );
  if (!found) return undefined;
  const [place, { bin, version }] = found;
  return { file: path.join(root, place, bin.node), version };
}

/** Packages that other systems need are optional, and npm leaves them out. */
function areUpToDate(wanted, installed) {
  return Object.entries(wanted).every(([place, { version, optional, devOptional }]) => {
    const found = installed[place];
    return place === '' || (found ? found.version === version : optional || devOptional);
  });
}

function isForThisSystem({ os, cpu = process.arch, libc = LIBC }) {
  const fits = (names, own) => [names].flat().includes(own);
  return fits(os, process.platform) && fits(cpu, process.arch) && fits(libc, LIBC);
}

function wantedPackages(root) {
  return readPackages(path.join(root, 'package-lock.json'));
}

function readPackages(file) {
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')).packages : {};
}

/** A running launcher listens where this file says. */
export function isRunningIn(home) {
  const addressFile = path.join(home, 'copy.address');
  if (!existsSync(addressFile)) return false;
  return new Promise((resolve) => {
    const socket = connect(readFileSync(addressFile, 'utf8'), () => {
      socket.destroy();
      resolve(true);
    });
    socket.on('error', () => resolve(false));
  });
}

/** Runs on the machine's own Node.js: on Windows, the one among the packages could not be replaced. */
function npm(root, args) {
  const { npm_execpath: script, npm_node_execpath: node = process.execPath } = process.env;
  const options = { cwd: root, stdio: 'inherit' };
  const { status } = script
    ? spawnSync(node, [script, ...args], options)
    : spawnSync(['npm', ...args].join(' '), { ...options, shell: true });
  return status;
}
