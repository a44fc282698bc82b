/*
 * Looks up the update of an instance's modpack, installs it into the same instance and then tidies
 * up what belonged to the old version. Failures up to and including the installation are returned
 * as an unsuccessful result, provided that install reports them in its result. The cleanup runs
 * only after a successful installation.
 */
import { mainFileOf } from '../../../bridge/main-file.ts';
import type { ModpackUpdate } from '../../../bridge/records/content.ts';
import type { InstallResult, ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import type { SuccessResult } from '../../../bridge/records/success-result.ts';
import { errorMessage } from '../../base/errors.ts';
import { findModpackUpdate } from './check-modpack.ts';
import { saveUpdateCheckCache } from './update-cache.ts';
import { log, type UpdateTools } from './update-tools.ts';

/** Installs the newest version of an instance's modpack over the one that is there. */
export async function applyModpackUpdate(
  instanceId: string,
  install: (request: ModpackInstallRequest) => Promise<InstallResult>,
  tools: UpdateTools,
): Promise<SuccessResult<unknown, { surfaced?: true }>> {
  let update: ModpackUpdate | null;
  try {
    update = await findModpackUpdate(instanceId, {}, tools);
  } catch (error) {
    return { success: false, error: errorMessage(error) };
  }
  if (!update) return { success: false, error: 'No update available' };
  const { latestVersion, source, projectId, modpackName: projectName } = update;
  const file = mainFileOf(latestVersion);
  if (!file?.url) return { success: false, error: 'New modpack version has no downloadable file' };

  const result = await install({
    instanceId,
    projectId,
    versionId: latestVersion.id,
    source,
    contentType: 'modpack',
    projectName,
    downloadUrl: file.url,
    filename: file.filename,
    mode: 'update',
    versionDatePublished: latestVersion.datePublished,
  });
  if (!result.success) {
    const { error, surfaced } = result;
    // Passes the flag on only if it is set, so the caller can tell such an error from others.
    return { success: false, error, ...(surfaced && { surfaced }) };
  }
  // The remembered results were found for the content before the update, so both are cleared.
  saveUpdateCheckCache(instanceId, { mods: null, modpack: null });
  try {
    await tools.content.setModpackLocked(instanceId, { locked: false });
  } catch (error) {
    // The new version is already installed, so a failure to unlock doesn't turn the result into an
    // error.
    log.warn(`Failed to unlock the modpack of ${instanceId}:`, errorMessage(error));
  }
  tools.platforms[source].forgetVersions(projectId, latestVersion.id);
  return { success: true };
}
