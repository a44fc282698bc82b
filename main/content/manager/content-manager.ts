/*
 * Gives the rest of the program one object through which to read and change the content of
 * instances, each named by its id. Apart from the two readers `getManifest` and `getModpackLink`,
 * the methods hold no logic of their own: each passes its arguments to the function of the same
 * name in a sibling module, and adds the shared tools where that function takes them. The object
 * keeps no content in memory, since `getManifest` loads the file anew at each call. Whoever goes
 * through `getContentManager` therefore shares platform clients and a clock, but no manifest data.
 */
import type {
  ContentManifest,
  ModpackLink,
  Project,
  ProjectVersion,
} from '../../../bridge/records/content.ts';
import type {
  BulkContentResult,
  ContentRepairReport,
  ContentScanResult,
  ContentSelector,
  DependencyResolution,
  DiskSyncResult,
  DuplicateModGroup,
  FileIdentity,
  InstallContentResult,
  ReconcileResult,
} from '../../../bridge/records/content-changes.ts';
import type { SuccessResult } from '../../../bridge/records/success-result.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { replaceableService } from '../../base/service.ts';
import { getInstances } from '../../core/registry.ts';
import { getContentPlatforms } from '../platforms/content-platforms.ts';
import type { ContentPlatforms } from '../platforms/platform-client.ts';
import { isGone } from './content-folders.ts';
import { emptyContentManifest, loadContentManifest } from './content-manifest.ts';
import type { ContentTools } from './content-tools.ts';
import { copyContentToInstance } from './copy-content.ts';
import { resolveDependencies } from './dependencies.ts';
import { findDuplicateMods } from './duplicate-mods.ts';
import { installContent, type ContentInstallOptions } from './install-content.ts';
import { setModpackLocked, setModpackVersionDatePublished, unlinkModpack } from './modpack-link.ts';
import { reconcileInstalling, reconcileWithin, refreshAndReconcile } from './reconcile-content.ts';
import { removeContent, removeContentBulk, removeFromManifestOnly } from './remove-content.ts';
import { setContentEnabledBulk, toggleContent } from './switch-content.ts';
import {
  addUnmanagedToManifest,
  reinstallMissingContent,
  scanAndIdentifyContent,
  syncWithDisk,
} from './sync-with-disk.ts';
import { verifyAndRepairContent } from './verify-content.ts';

/** Manages the mods, packs and worlds of all instances. Each job has its own file. */
export class ContentManager {
  /**
   * Built once and handed on as it is, so that the functions behind the methods work with the same
   * platforms and the same time.
   */
  readonly #tools: ContentTools;

  /**
   * A caller that passes its own `clock` decides the times that end up in manifests, such as
   * `installedAt` of a copied item.
   */
  constructor({ platforms, clock = systemClock }: { platforms: ContentPlatforms; clock?: Clock }) {
    // `now` asks the clock at each call. A date taken here would stay at the moment of
    // construction for as long as the manager lives.
    this.#tools = { platforms, clock, now: () => new Date(clock.now()) };
  }

  /** Leaves out worlds that were deleted in the game. Empty for an instance that doesn't exist. */
  getManifest(instanceId: string): ContentManifest {
    // Comes before the manifest is read, because `isGone` needs the record and a manifest left
    // under an unknown id must not be returned.
    const instance = getInstances().getInstance(instanceId);
    if (!instance) return emptyContentManifest();
    const manifest = loadContentManifest(instanceId);
    // Only worlds are checked against the disk. A mod or pack stays listed even if its file is
    // missing, so an entry for one doesn't prove that there is a file.
    const content = manifest.content.filter(
      (item) => item.contentType !== 'world' || !isGone(instance, item),
    );
    // A new object with the other fields, such as `modpackLink`, carried over. The file still
    // holds the entries left out here, so saving this result would drop them for good.
    return { ...manifest, content };
  }

  /**
   * Undefined also for an unknown instance or an unreadable manifest, since both give an empty
   * manifest without a link.
   */
  getModpackLink(instanceId: string): ModpackLink | undefined {
    return this.getManifest(instanceId).modpackLink;
  }

  installContent(
    instanceId: string,
    version: ProjectVersion,
    project: Project,
    options: ContentInstallOptions = {},
  ): Promise<InstallContentResult> {
    return installContent(instanceId, { version, project }, options, this.#tools);
  }

  /**
   * A dependency whose lookup fails lands in `unresolvable` and doesn't fail the call. An unknown
   * instance gives four empty lists, which looks the same as a version that needs nothing.
   */
  resolveDependencies(
    instanceId: string,
    version: ProjectVersion,
    project: Project,
  ): Promise<DependencyResolution> {
    return resolveDependencies(instanceId, { version, project }, this.#tools);
  }

  toggleContent(instanceId: string, selector: ContentSelector): Promise<SuccessResult> {
    return toggleContent(instanceId, selector, this.#tools);
  }

  /**
   * Passes no tools on, so the removal gets neither platforms nor a clock from here. The same
   * holds for the other two removing methods.
   */
  removeContent(instanceId: string, selector: ContentSelector): Promise<SuccessResult> {
    return removeContent(instanceId, selector);
  }

  removeFromManifestOnly(instanceId: string, selector: ContentSelector): Promise<SuccessResult> {
    return removeFromManifestOnly(instanceId, selector);
  }

  /**
   * Callers write `{ enabled: false }`, while the function behind it takes a bare boolean as its
   * third argument.
   */
  setContentEnabledBulk(
    instanceId: string,
    selectors: readonly ContentSelector[],
    { enabled }: { enabled: boolean },
  ): Promise<BulkContentResult> {
    return setContentEnabledBulk(instanceId, selectors, enabled, this.#tools);
  }

  removeContentBulk(
    instanceId: string,
    selectors: readonly ContentSelector[],
  ): Promise<BulkContentResult> {
    return removeContentBulk(instanceId, selectors);
  }

  /**
   * The source comes first. Both ids are plain strings, so the compiler won't notice when they are
   * swapped. Equal ids are refused as `instance_not_found`.
   */
  copyContentToInstance(
    sourceId: string,
    targetId: string,
    selectors: readonly ContentSelector[],
  ): Promise<BulkContentResult> {
    return copyContentToInstance(sourceId, targetId, selectors, this.#tools);
  }

  /** Finds switched-on mods that share a mod id. */
  findDuplicateMods(instanceId: string): Promise<DuplicateModGroup[]> {
    return findDuplicateMods(instanceId);
  }

  /** Returns whether there was a link to cut. */
  unlinkModpack(instanceId: string): Promise<boolean> {
    return unlinkModpack(instanceId, this.#tools);
  }

  /** Returns whether the instance has a modpack. */
  setModpackLocked(instanceId: string, { locked }: { locked: boolean }): Promise<boolean> {
    return setModpackLocked(instanceId, locked, this.#tools);
  }

  /** Returns whether the instance has a modpack. */
  setModpackVersionDatePublished(instanceId: string, published: string): Promise<boolean> {
    // Needs no clock: the date is the one the caller passes, not the current time.
    return setModpackVersionDatePublished(instanceId, published);
  }

  verifyAndRepairContent(instanceId: string): Promise<ContentRepairReport> {
    return verifyAndRepairContent(instanceId, this.#tools);
  }

  /** Only compares the manifest with the files on disk, and returns the differences. */
  syncWithDisk(instanceId: string): Promise<DiskSyncResult> {
    return syncWithDisk(instanceId, this.#tools);
  }

  reinstallMissingContent(
    instanceId: string,
    selector: ContentSelector,
  ): Promise<InstallContentResult> {
    return reinstallMissingContent(instanceId, selector, this.#tools);
  }

  addUnmanagedToManifest(
    instanceId: string,
    filePath: string,
    identity: FileIdentity,
  ): Promise<boolean> {
    return addUnmanagedToManifest(instanceId, filePath, identity, this.#tools);
  }

  /** Makes the manifest list what lies on disk, unless the game or an installation is running. */
  refreshAndReconcile(instanceId: string): Promise<ReconcileResult> {
    return refreshAndReconcile(instanceId, this.#tools);
  }

  /** Like `refreshAndReconcile`, but also works during an installation. */
  reconcileInstalling(instanceId: string): Promise<ReconcileResult> {
    return reconcileInstalling(instanceId, this.#tools);
  }

  /** Like `reconcileInstalling`, but goes on in the background after `patienceMs`. */
  reconcileWithin(patienceMs: number, instanceId: string): Promise<void> {
    // Resolves without a value, unlike the two methods above, so a caller that needs the
    // `ReconcileResult` has to use one of those.
    return reconcileWithin(patienceMs, instanceId, this.#tools);
  }

  scanAndIdentifyContent(instanceId: string): Promise<ContentScanResult> {
    return scanAndIdentifyContent(instanceId, this.#tools);
  }
}

/** Only tests register another one. */
export const [getContentManager, registerContentManager] = replaceableService(
  () => new ContentManager({ platforms: getContentPlatforms() }),
);
