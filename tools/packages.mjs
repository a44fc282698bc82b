// Runs before any package is installed, maybe on an old Node.js: so it is plain JavaScript.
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
  // npm writes this file at the end of an installation.
  const installedFile = path.join(root, 'node_modules/.package-lock.json');
  const findOutdated = () => outdatedPackages(wantedPackages(root), readPackages(installedFile));
  if (findOutdated().length === 0) return;
  // Replacing packages would take away files that a running launcher still needs.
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
  // Overrides npm's settings on this machine, which may leave out packages or the lock file.
  const all = ['--include=dev', '--include=optional', '--package-lock'];
  if (npm(root, ['install', ...options, ...all]) !== 0) {
    throw new Error('The packages could not be installed.');
  }
  // npm reports no failure when it can't fetch an optional package, so this looks for missing ones.
  // `yarn start` installs the packages with Yarn instead: then there is no `installedFile` to read.
  const missing = existsSync(installedFile) ? findOutdated() : [];
  if (missing.length > 0) {
    throw new Error(`npm could not install what this system needs: ${missing.join(', ')}`);
  }
}

/** Returns the Node.js among the packages, which runs the program. Some systems have none. */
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

/**
 * Whether the package is made for this system in particular. False if it names no `os`: npm leaves
 * such a package out if only packages for other systems need it. Nothing is missing then.
 */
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

/** Whether a launcher runs with this folder. It listens at the address in `copy.address`. */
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
 * Runs npm on the machine's own Node.js. The program has another one, which npm installs: Windows
 * couldn't replace that file while npm runs on it. npm leaves out packages that are too new for
 * its Node.js, so it is told the version of the program's Node.js.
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
