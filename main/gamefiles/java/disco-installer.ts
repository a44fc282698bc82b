import { existsSync } from 'node:fs';
import { mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { extract } from 'tar';
import { errorMessage } from '../../core/errors.ts';
import { assertSafeArchivePath } from '../../core/files/safe-paths.ts';
import { extractZip } from '../../core/files/zip-extract.ts';
import { createLogger } from '../../core/log.ts';
import { DownloadJob } from '../downloads/job.ts';
import type { DownloadJobProgress } from '../downloads/job-progress.ts';
import { JavaArchiveTask } from '../downloads/task-kinds.ts';
import type { DiscoPackage } from './disco-client.ts';
import { writeManifestFromDisk } from './integrity-manifest.ts';
import { writeProviderMetadata } from './provider-metadata.ts';
import type { RuntimeFolders } from './runtime-folders.ts';

const log = createLogger('Disco');

/** So far below an unpacked archive the runtime may lie. */
const MAX_HOME_DEPTH = 4;

export type DiscoInstallResult = { success: true } | { success: false; error: string };

/** Puts a Temurin or Zulu build in a component's place. */
export class DiscoInstaller {
  readonly #folders: RuntimeFolders;
  readonly #staging: string;

  constructor(folders: RuntimeFolders) {
    this.#folders = folders;
    this.#staging = path.join(folders.root, '.staging');
  }

  /** Removes what a crash left of an installation. */
  async cleanStaging(): Promise<void> {
    await rm(this.#staging, { recursive: true, force: true }).catch((error: unknown) =>
      log.debug('The staging folder could not be removed:', errorMessage(error)),
    );
  }

  async install(
    component: string,
    pkg: DiscoPackage,
    onProgress: (progress: DownloadJobProgress) => void,
  ): Promise<DiscoInstallResult> {
    const staging = path.join(this.#staging, component);
    try {
      const archive = path.join(staging, pkg.filename);
      if (!(await download(pkg, archive, onProgress))) {
        return { success: false, error: `Failed to download ${pkg.filename}` };
      }
      const unpacked = path.join(staging, 'extract');
      await unpack(archive, unpacked, pkg);
      const home = await this.#findJavaHome(unpacked, 0);
      if (!home) throw new Error(`No Java runtime found inside ${pkg.filename}`);
      await this.#swapIntoPlace(component, home);
      await this.#finalise(component, pkg);
      const { provider, javaVersion, packageType } = pkg;
      log.info(`Installed ${provider} ${javaVersion} (${packageType}) as ${component}`);
      return { success: true };
    } catch (error) {
      return { success: false, error: errorMessage(error) };
    } finally {
      await rm(staging, { recursive: true, force: true }).catch((error: unknown) =>
        log.debug(`${staging} could not be removed:`, errorMessage(error)),
      );
    }
  }

  async #findJavaHome(folder: string, depth: number): Promise<string | undefined> {
    if (existsSync(path.join(folder, this.#executableInHome()))) return folder;
    if (depth === MAX_HOME_DEPTH) return undefined;
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      if (!entry.isDirectory()) continue;
      const found = await this.#findJavaHome(path.join(folder, entry.name), depth + 1);
      if (found) return found;
    }
    return undefined;
  }

  #executableInHome(): string {
    switch (this.#folders.platform.os) {
      case 'osx':
        return path.join('Contents', 'Home', 'bin', 'java');
      case 'windows':
        return path.join('bin', 'java.exe');
      case 'linux':
        return path.join('bin', 'java');
    }
  }

  /** Whatever fails, the runtime that was there stays. */
  async #swapIntoPlace(component: string, home: string): Promise<void> {
    const target = this.#folders.component(component);
    const old = `${target}.old`;
    await mkdir(path.dirname(target), { recursive: true });
    await rm(old, { recursive: true, force: true });
    const wasThere = existsSync(target);
    if (wasThere) await rename(target, old);
    try {
      if (this.#folders.platform.os === 'osx') {
        await mkdir(target);
        await rename(home, path.join(target, 'jre.bundle'));
      } else {
        await rename(home, target);
      }
    } catch (error) {
      await rm(target, { recursive: true, force: true });
      if (wasThere) await rename(old, target);
      throw error;
    }
    await rm(old, { recursive: true, force: true });
  }

  async #finalise(component: string, pkg: DiscoPackage): Promise<void> {
    const folders = this.#folders;
    await writeManifestFromDisk(folders.integrityManifest(component), folders.component(component));
    await writeFile(folders.versionFile(component), pkg.javaVersion).catch((error: unknown) =>
      log.debug(`The version of ${component} could not be noted:`, errorMessage(error)),
    );
    writeProviderMetadata(folders.providerFile(component), {
      provider: pkg.provider,
      majorVersion: pkg.majorVersion,
      javaVersion: pkg.javaVersion,
      packageFilename: pkg.filename,
      directDownloadUri: pkg.directDownloadUri,
      checksum: pkg.checksum,
      installedAt: new Date().toISOString(),
    });
  }
}

async function download(
  pkg: DiscoPackage,
  archive: string,
  onProgress: (progress: DownloadJobProgress) => void,
): Promise<boolean> {
  const job = new DownloadJob();
  job.setPhase('java');
  job.addFiles([
    new JavaArchiveTask(pkg.directDownloadUri, archive, pkg.size, {
      hash: pkg.checksum,
      algorithm: pkg.checksumType,
      filename: pkg.filename,
    }),
  ]);
  return (await job.downloadAll({ onProgress })).success;
}

async function unpack(archive: string, folder: string, pkg: DiscoPackage): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  if (pkg.archiveType === 'zip' || pkg.filename.endsWith('.zip')) {
    await extractZip(archive, folder);
    return;
  }
  const refused: unknown[] = [];
  await extract({
    file: archive,
    cwd: folder,
    filter: (name) => {
      try {
        assertSafeArchivePath(name);
        return true;
      } catch (error) {
        refused.push(error);
        return false;
      }
    },
  });
  if (refused.length > 0) throw refused[0];
}
