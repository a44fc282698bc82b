/*
 * Checks the files of an installed runtime against its stored list, and rebuilds that list when it
 * isn't current. A check is registered under its component while it runs, so that a cancellation
 * can abort it and wait for its end. Both the checks and the rebuilding find their files through
 * the same runtime folders; the vendor's lists are asked only for runtimes without provider
 * metadata.
 */
import { writeFile } from 'node:fs/promises';
import type { JavaVerifyResult } from '../../../bridge/records/java.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import {
  isCurrentManifest,
  verifyManifest,
  writeManifestFromDisk,
  writeManifestWithFingerprints,
  writeRemoteManifest,
} from './integrity-manifest.ts';
import type { MojangRuntimes } from './mojang-runtimes.ts';
import { readProviderMetadata } from './provider-metadata.ts';
import type { RuntimeFolders } from './runtime-folders.ts';

const log = createLogger('Java');

interface Verification {
  abort: AbortController;
  ended: Promise<unknown>;
}

/** Compares installed runtimes with the lists of their files. */
export class IntegrityChecks {
  readonly #folders: RuntimeFolders;
  readonly #mojang: MojangRuntimes;
  /**
   * Keyed by component. Each holds a set, since several checks of one runtime may overlap.
   */
  readonly #running = new Map<string, Set<Verification>>();

  constructor(folders: RuntimeFolders, mojang: MojangRuntimes) {
    this.#folders = folders;
    this.#mojang = mojang;
  }

  /** With the cache, files that look unchanged since the last check aren't read again. */
  async verify(component: string, { useCache }: { useCache: boolean }): Promise<JavaVerifyResult> {
    const abort = new AbortController();
    const check = this.#compare(component, { useCache, signal: abort.signal });
    const running = this.#running.get(component) ?? new Set();
    // `ended` swallows the failure, so that a cancelled check doesn't make `cancel` fail too;
    // `verify` still sees it through `check`.
    const verification = { abort, ended: check.catch(() => {}) };
    this.#running.set(component, running.add(verification));
    try {
      return await check;
    } catch (error) {
      // Only a failure after an abort counts as cancelled. If the abort comes too late to stop the
      // comparison, its real result is returned.
      if (!abort.signal.aborted) throw error;
      return { valid: false, missing: [], mismatched: [], extra: [], error: 'cancelled' };
    } finally {
      running.delete(verification);
    }
  }

  /** Stops the checks of a runtime, and waits until none reads its files any more. */
  async cancel(component: string): Promise<void> {
    // Covers the checks running at this moment; one that starts during the wait is neither stopped
    // nor awaited.
    const running = [...(this.#running.get(component) ?? [])];
    for (const { abort } of running) abort.abort();
    await Promise.all(running.map(({ ended }) => ended));
  }

  /** Writes the list of a runtime's files if it is missing or outdated. False if that fails. */
  async ensureManifest(component: string): Promise<boolean> {
    const folders = this.#folders;
    if (!folders.isInstalled(component)) return false;
    const file = folders.integrityManifest(component);
    if (isCurrentManifest(file)) return true;
    try {
      // Metadata decides the source of the hashes: with it, the files on disk are hashed as they
      // are now, so earlier damage goes unnoticed. Without it, the vendor's published hashes are
      // used.
      const metadata = readProviderMetadata(folders.providerFile(component));
      if (metadata) {
        await writeManifestFromDisk(file, folders.component(component));
        await this.#noteMissingVersion(component, metadata.javaVersion);
      } else {
        const manifest = await this.#mojang.getManifest(component);
        if (!manifest) return false;
        writeRemoteManifest(file, manifest);
        const info = await this.#mojang.getInfo(component);
        await this.#noteMissingVersion(component, info?.version.name);
      }
      log.info(
        `Regenerated integrity manifest for Java runtime "${component}" from ` +
          (metadata ? 'installed files' : 'remote hashes'),
      );
      return true;
    } catch (error) {
      log.warn(
        `Failed to write integrity manifest for Java runtime "${component}":`,
        errorMessage(error),
      );
      return false;
    }
  }

  async #compare(
    component: string,
    { useCache, signal }: { useCache: boolean; signal: AbortSignal },
  ): Promise<JavaVerifyResult> {
    const file = this.#folders.integrityManifest(component);
    const { freshEntries, changed, ...result } = await verifyManifest(
      this.#folders.component(component),
      file,
      { useFingerprints: useCache, signal },
    );
    // Only a valid result may be stored, because `freshEntries` lacks damaged and missing files.
    // With 1 of 100 files damaged, the new list would have 99 entries, and the next check would
    // call the damaged file extra.
    if (useCache && result.valid && changed) writeManifestWithFingerprints(file, freshEntries);
    return result;
  }

  async #noteMissingVersion(component: string, version: string | undefined): Promise<void> {
    // A version that is already noted stays, even if it differs from the given one.
    if (!version || this.#folders.installedVersion(component)) return;
    await writeFile(this.#folders.versionFile(component), version);
  }
}
