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
  const findOutdated = () => outdatedPackages(wantedPackages(root), readPackages(installedFile));
  if (findOutdated().length === 0) return;
  // A launcher that runs would lose the files that it runs on.
  const homes = [USER_DATA_DIR, path.join(root, '.demo')];
  if (existsSync(installedFile) && (await Promise.all(homes.map(isRunningIn))).includes(true)) {
    throw new Error(
      'Some packages are outdated. Quit Tarnwick first, so that they can be replaced.',
    );
  }
  console.log('Installing packages...');
  // Without this file, an installation that is broken off is completed the next time.
  rmSync(installedFile, { force: true });
  const options = ['--no-save', '--no-audit', '--no-fund', '--loglevel=error'];
  // npm's settings on this machine may leave these out.
  const all = ['--include=dev', '--include=optional', '--package-lock'];
  if (npm(root, ['install', ...options, ...all]) !== 0) {
    throw new Error('The packages could not be installed.');
  }
  // npm reports no failure when an optional package can't be had. With `yarn start` it is Yarn that
  // installs, and it doesn't write `installedFile`.
  const missing = existsSync(installedFile) ? findOutdated() : [];
  if (missing.length > 0) {
    throw new Error(`npm could not install what this system needs: ${missing.join(', ')}`);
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

function outdatedPackages(wanted, installed) {
  return Object.keys(wanted).filter((place) => {
    const { version, optional, devOptional } = wanted[place];
    if (place === '') return false;
    if (installed[place]) return installed[place].version !== version;
    return !(optional || devOptional) || isForThisSystem(wanted[place]);
  });
}

/** An optional package that names no system is part of another one, and left out with it. */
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

/**
 * Runs npm on the machine's own Node.js: on Windows, npm could not replace the Node.js among the packages
 * while running on it. But npm is told the version of that Node.js, on which the packages will run: else
 * it would leave out packages that are too new for the machine's own.
 */
function npm(root, args) {
  const { npm_execpath: script, npm_node_execpath: node = process.execPath } = process.env;
  const version = `v${broughtNode(root)?.version ?? process.versions.node}`;
  const tellVersion = `Object.defineProperty(process,'version',{value:'${version}'})`;
  const { NODE_OPTIONS = '' } = process.env;
  const env = {
    ...process.env,
    NODE_OPTIONS: `${NODE_OPTIONS} --import=data:text/javascript,${tellVersion}`,
  };
  const options = { cwd: root, stdio: 'inherit', env };
  const { status } = script
    ? spawnSync(node, [script, ...args], options)
    : spawnSync(['npm', ...args].join(' '), { ...options, shell: true });
  return status;
}
