import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { extract } from 'tar';
import type { DownloadFailureReport } from '../../../bridge/records/downloads.ts';
import type { JavaInstallResult } from '../../../bridge/records/java.ts';
import { errorMessage } from '../../base/errors.ts';
import { copyTrees, type CopiedTree } from '../../base/files/copy-trees.ts';
import { entriesOf } from '../../base/files/folder-entries.ts';
import { removeAll, renameFile } from '../../base/files/held-files.ts';
import { assertSafeArchivePath } from '../../base/files/safe-paths.ts';
import { extractZip } from '../../base/files/zip-extract.ts';
import { createLogger } from '../../base/log.ts';
import type { DownloadJobProgress } from '../downloads/job-progress.ts';
import { DownloadJob } from '../downloads/job.ts';
import { javaArchiveTask } from '../downloads/task-kinds.ts';
import type { DiscoPackage } from './disco-client.ts';
import { writeManifestFromDisk } from './integrity-manifest.ts';
import { writeProviderMetadata } from './provider-metadata.ts';
import type { RuntimeFolders } from './runtime-folders.ts';

const log = createLogger('Disco');

/** The error for a link that can't be created: `path` is the link's target, `dest` its place. */
type LinkError = { syscall?: string; path?: string; dest?: string };

/** How many folders deep the runtime may lie in an unpacked archive. */
const MAX_HOME_DEPTH = 4;

/** Warnings of the tar reader about links and devices that it changes or leaves out. */
const HARMLESS_WARNINGS: ReadonlySet<string> = new Set(['TAR_ENTRY_INFO', 'TAR_ENTRY_UNSUPPORTED']);

export interface DiscoInstallOptions {
  onProgress?: (progress: DownloadJobProgress) => void;
  /** Asked when the new runtime is ready, just before it replaces the old one. */
  mayReplace?: () => boolean;
}

/** Downloads and installs Temurin and Zulu builds of Java. */
export class DiscoInstaller {
  readonly #folders: RuntimeFolders;
  readonly #staging: string;
  /** Settles when the leftovers of an installation that crashed are removed. */
  readonly #cleaned: Promise<void>;

  constructor(folders: RuntimeFolders) {
    this.#folders = folders;
    this.#staging = path.join(folders.root, '.staging');
    this.#cleaned = removeLeftover(this.#staging);
  }

  async install(
    component: string,
    pkg: DiscoPackage,
    { onProgress, mayReplace = () => true }: DiscoInstallOptions = {},
  ): Promise<JavaInstallResult> {
    const staging = path.join(this.#staging, component);
    await this.#cleaned;
    try {
      const archive = path.join(staging, pkg.filename);
      const failure = await download(pkg, archive, onProgress);
      if (failure) return { success: false, error: `Failed to download ${pkg.filename}`, failure };
      const unpacked = path.join(staging, 'extract');
      await unpack(archive, unpacked, pkg);
      const home = await this.#findJavaHome(unpacked, 0);
      if (!home) throw new Error(`No Java runtime found inside ${pkg.filename}`);
      const runtime = await this.#layOut(home, path.join(staging, 'runtime'));
      // Writes the manifest first: if that fails, as on a full disk, the old runtime stays.
      const manifest = path.join(staging, 'manifest');
      await writeManifestFromDisk(manifest, runtime);
      if (!mayReplace()) throw new Error('The runtime that is there is in use');
      await this.#swapIntoPlace(component, runtime);
      await renameFile(manifest, this.#folders.integrityManifest(component));
      await this.#noteOrigin(component, pkg);
      await removeLeftover(this.#folders.replaced(component));
      const { provider, javaVersion, packageType } = pkg;
      log.info(`Installed ${provider} ${javaVersion} (${packageType}) as ${component}`);
      return { success: true };
    } catch (error) {
      return { success: false, error: errorMessage(error) };
    } finally {
      await removeLeftover(staging);
    }
  }

  async #findJavaHome(folder: string, depth: number): Promise<string | undefined> {
    if (existsSync(path.join(folder, this.#executableInHome()))) return folder;
    if (depth === MAX_HOME_DEPTH) return undefined;
    for (const entry of await entriesOf(folder)) {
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

  /** On macOS, puts the runtime into a folder `jre.bundle`, like the game vendor's runtimes. */
  async #layOut(home: string, folder: string): Promise<string> {
    if (this.#folders.platform.os !== 'osx') return home;
    await mkdir(folder);
    await renameFile(home, path.join(folder, 'jre.bundle'));
    return folder;
  }

  /** Whatever fails, the runtime that was there stays. */
  async #swapIntoPlace(component: string, runtime: string): Promise<void> {
    const target = this.#folders.component(component);
    const old = this.#folders.replaced(component);
    await mkdir(path.dirname(target), { recursive: true });
    const wasThere = existsSync(target);
    if (wasThere) await removeAll(old);
    if (wasThere) await renameFile(target, old);
    try {
      await renameFile(runtime, target);
    } catch (error) {
      if (wasThere) await renameFile(old, target);
      throw error;
    }
  }

  async #noteOrigin(component: string, pkg: DiscoPackage): Promise<void> {
    const folders = this.#folders;
    await writeFile(folders.versionFile(component), pkg.javaVersion).catch((error: unknown) =>
      log.debug(`The version of ${component} could not be noted:`, errorMessage(error)),
    );
    writeProviderMetadata(folders.providerFile(component), {
      provider: pkg.provider,
      majorVersion: pkg.majorVersion,
      javaVersion: pkg.javaVersion,
      packageFilename: pkg.filename,
      directDownloadUri: pkg.directDownloadUri,
      checksum: pkg.checksum ?? '',
      installedAt: new Date().toISOString(),
    });
  }
}

/** What can't be removed only takes space until the next attempt. */
async function removeLeftover(folder: string): Promise<void> {
  await removeAll(folder).catch((error: unknown) =>
    log.debug(`${folder} could not be removed:`, errorMessage(error)),
  );
}

async function download(
  pkg: DiscoPackage,
  archive: string,
  onProgress: DiscoInstallOptions['onProgress'],
): Promise<DownloadFailureReport | undefined> {
  const job = new DownloadJob();
  job.setPhase('java');
  job.addFiles([
    javaArchiveTask(pkg.directDownloadUri, archive, pkg.size, {
      hash: pkg.checksum,
      algorithm: pkg.checksumType,
      filename: pkg.filename,
    }),
  ]);
  const { success, failed, reasons, failedFiles } = await job.downloadAll(
    onProgress && { onProgress },
  );
  return success ? undefined : { scope: 'java', failed, reasons, files: failedFiles };
}

async function unpack(archive: string, folder: string, pkg: DiscoPackage): Promise<void> {
  await removeAll(folder);
  await mkdir(folder, { recursive: true });
  if (pkg.archiveType === 'zip' || pkg.filename.endsWith('.zip')) {
    await extractZip(archive, folder);
    return;
  }
  const failures: unknown[] = [];
  const refusedLinks: CopiedTree[] = [];
  await extract({
    file: archive,
    cwd: folder,
    filter(name) {
      try {
        assertSafeArchivePath(name);
        return true;
      } catch (error) {
        failures.push(error);
        return false;
      }
    },
    // When a file can't be written, as on a full disk, `extract` doesn't fail: it only warns.
    onwarn(code, message, data) {
      const { syscall, path: linkText, dest } = data as LinkError;
      if (syscall === 'symlink' && linkText && dest) {
        const source = path.resolve(path.dirname(dest), linkText);
        refusedLinks.push({ source, destination: dest, linkText });
      } else if (!HARMLESS_WARNINGS.has(code)) failures.push(new Error(String(message)));
    },
  });
  if (failures.length > 0) throw failures[0];
  // Some drives refuse links: copies replace them, once all files are unpacked.
  await copyTrees(refusedLinks);
}
