/*
 * Offers the update checks, the preview and the modpack update as methods of one object. The work
 * is done by functions of the neighbouring modules; the class holds the platforms, content manager
 * and clock they need and passes them on. A preview runs the modpack check first and compares
 * files only if that finds something.
 */
import type {
  ModpackUpdate,
  ModpackUpdatePreview,
  ModUpdateCheckResult,
} from '../../../bridge/records/content.ts';
import type { InstallResult, ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import { systemClock } from '../../base/clock.ts';
import { service } from '../../base/service.ts';
import { getInstances } from '../../core/registry.ts';
import { getContentManager } from '../manager/content-manager.ts';
import { getContentPlatforms } from '../platforms/content-platforms.ts';
import { applyModpackUpdate } from './apply-modpack.ts';
import { checkContentUpdates } from './check-content.ts';
import { findModpackUpdate } from './check-modpack.ts';
import { previewModpackDiff } from './modpack-preview.ts';
import type { CheckOptions, UpdateTools } from './update-tools.ts';

/** Finds newer versions of what is installed, and updates modpacks. */
class UpdateChecker {
  /**
   * Passed on unchanged to each function, so they all work with the same clients, manager and
   * clock.
   */
  readonly #tools: UpdateTools;

  constructor(tools: UpdateTools) {
    this.#tools = tools;
  }

  checkModUpdates(instanceId: string, options: CheckOptions = {}): Promise<ModUpdateCheckResult> {
    return checkContentUpdates(instanceId, options, this.#tools);
  }

  /** Null when there is no update. A failed request throws. */
  checkModpackUpdate(
    instanceId: string,
    options: CheckOptions = {},
  ): Promise<ModpackUpdate | null> {
    return findModpackUpdate(instanceId, options, this.#tools);
  }

  /**
   * This runs a complete check, so it also saves its result and may switch the reminder on again.
   * The instance is looked up after the check, because it may have been deleted during the
   * requests.
   */
  async previewModpackUpdate(instanceId: string): Promise<ModpackUpdatePreview | null> {
    const update = await this.checkModpackUpdate(instanceId);
    const instance = getInstances().getInstance(instanceId);
    if (!update || !instance) return null;
    const { currentVersionId, latestVersion, modpackName } = update;
    const diff = await previewModpackDiff(instance, update, this.#tools);
    return { currentVersionId, latestVersion, modpackName, diff };
  }

  /** `install` is the installation manager's function for installing a modpack. */
  applyModpackUpdate(
    instanceId: string,
    install: (request: ModpackInstallRequest) => Promise<InstallResult>,
  ): ReturnType<typeof applyModpackUpdate> {
    // Inside the method this name means the imported function, not the method itself, which would
    // need `this`.
    return applyModpackUpdate(instanceId, install, this.#tools);
  }
}

/**
 * Here the tools are put together; the functions themselves take them as a parameter.
 */
export const getUpdateChecker = service(
  () =>
    new UpdateChecker({
      platforms: getContentPlatforms(),
      content: getContentManager(),
      clock: systemClock,
    }),
);
