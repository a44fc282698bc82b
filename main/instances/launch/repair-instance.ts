/*
 * Installs or repairs one instance and tells the outcome as a result object. Both modes first
 * bring the game's files in order through reinstall(). A repair then goes on to the instance's
 * folder, the version marks, the Java runtime and the content. Trouble with the runtime or the
 * content doesn't turn the repair into a failure: it is reported in extra fields beside success:
 * true.
 */
import { mkdir } from 'node:fs/promises';
import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { GameInstallResult } from '../../../bridge/records/game.ts';
import type { InstallResult } from '../../../bridge/records/installation.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { getContentManager } from '../../content/manager/content-manager.ts';
import { findGameRuntime } from '../../gamefiles/java/game-runtime.ts';
import { getJavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { markVersionChainManaged } from '../../gamefiles/versions/version-folders.ts';
import { getInstallationManager } from '../install/installation-manager.ts';
import { assertNotPlaying } from '../records/busy.ts';
import { customJavaFor } from '../records/custom-java.ts';
import { isInstallComplete } from '../records/install-complete.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { reinstallByKind } from '../records/reinstall.ts';
import { getGameRunner } from './game-runner.ts';
import { tryToResolve } from './launch-version.ts';

const log = createLogger('Game/Repair');

type Mode = 'install' | 'repair';

/** Installs what an instance lacks. A repair also replaces what is damaged. Never throws. */
export async function installOrRepairInstance(id: string, mode: Mode): Promise<GameInstallResult> {
  try {
    const result = await reinstall(id, mode);
    if (!result.success) {
      // Lets the player play the old version for now, instead of installing the new one first.
      getGameRunner().putOffNewVersion(id);
      const { error, surfaced } = result;
      return { success: false, error, ...(surfaced && { surfaced }) };
    }
    // The await matters: without it, a rejection of completeRepair would pass by the catch below
    // and reach the caller.
    return mode === 'repair' ? await completeRepair(id) : { success: true };
  } catch (error) {
    log.error(`${mode} of ${id} failed:`, error);
    const fallback = mode === 'repair' ? 'Repair failed' : 'Install failed';
    // An error may have an empty message, and then the fallback names the mode. The first letter
    // is made a capital for display: "disk is full" becomes "Disk is full".
    const reason = errorMessage(error) || fallback;
    return { success: false, error: reason.charAt(0).toUpperCase() + reason.slice(1) };
  }
}

async function reinstall(id: string, mode: Mode): Promise<InstallResult> {
  const instance = getInstanceManager().getInstance(id);
  if (!instance) {
    // An id without a record may still belong to a modpack that can be installed. If that gives no
    // result either, the instance counts as not found.
    const result = await getInstallationManager().installUnreadModpack(id);
    return result ?? { success: false, instanceId: id, error: 'Instance not found' };
  }
  // Stands before any change to the files. If it throws, installOrRepairInstance turns the error
  // into a failed result.
  assertNotPlaying(id);
  // A plain install of a complete instance isn't forced. A repair is, and so is the install of an
  // instance that was never completed.
  const force = mode === 'repair' || !isInstallComplete(instance);
  // Only a complete installation of the pack or loader restores a version's lost JSON file.
  const isLost = async () => !isDefaultInstance(instance) && !(await tryToResolve(id));
  // The version is looked up just when nothing else forces the installation already.
  const isForced = force || (await isLost());
  const reinstalled = await reinstallByKind(instance, { force: isForced }, getVersionCache());
  // No result means that the instance is of a kind not handled there, and the plain game is
  // installed instead. That call gets force rather than isForced, since the lost JSON file matters
  // for packs and loaders.
  if (reinstalled) return reinstalled;
  return getInstallationManager().installVanilla({ instanceId: id, force });
}

/** Repairs what a launch needs besides the game's files, which are sound by now. */
async function completeRepair(id: string): Promise<GameInstallResult> {
  // Read again, because the installation may have changed the record since reinstall() read it. If
  // the instance is gone by now, nothing is left to repair.
  const instance = getInstanceManager().getInstance(id);
  if (!instance) return { success: true };
  // The next launch would else complain again that the folder is missing.
  await mkdir(instance.directory, { recursive: true });
  await repairVersionMarks(instance);
  const isRuntimeSound = await repairRuntime(instance);
  const content = await repairContent(instance);
  // A failed runtime repair takes precedence: error is set to undefined after the content's fields
  // are spread, so a content error gives way to runtimeRepairFailed. The contentRepairResult is
  // kept in both cases.
  return isRuntimeSound
    ? { success: true, ...content }
    : { success: true, ...content, error: undefined, runtimeRepairFailed: true };
}

async function repairContent({
  id,
}: InstanceRecord): Promise<Pick<GameInstallResult, 'error' | 'contentRepairResult'>> {
  try {
    // Items that couldn't be restored are no exception: with failed = 2 the result carries both
    // the counts and the error "Content repair: 2 item(s) could not be restored". If the check
    // itself throws, there is an error but no counts.
    const contentRepairResult = await getContentManager().verifyAndRepairContent(id);
    const { failed } = contentRepairResult;
    return {
      ...(failed > 0 && { error: `Content repair: ${failed} item(s) could not be restored` }),
      contentRepairResult,
    };
  } catch (error) {
    log.warn('Content repair failed:', error);
    return { error: 'Game files repaired, but content verification failed' };
  }
}

/** Marks the instance's versions as the launcher's own if they are in the game's version list. */
async function repairVersionMarks({ versionId }: InstanceRecord): Promise<void> {
  // The manifest may be out of reach, for instance offline. The marks are then left as they are,
  // and the repair goes on.
  try {
    const { versions } = await getVersionCache().getVanillaManifest();
    const listed = new Set(versions.map((version) => version.id));
    await markVersionChainManaged(versionId, (id) => listed.has(id));
  } catch (error) {
    log.warn('Version marker repair skipped:', errorMessage(error));
  }
}

async function repairRuntime(instance: InstanceRecord): Promise<boolean> {
  try {
    const version = await getInstanceManager().resolveInstanceVersion(instance.id);
    // Without a version there is no runtime to look for, and a Java of the player's own isn't
    // repaired here. Both count as sound.
    if (!version || customJavaFor(instance, version)) return true;
    const java = getJavaRuntimeManager();
    const chosen = instance.javaComponent;
    // Prefers the runtime that is present and falls back to the wanted one: if present is
    // undefined, component becomes wanted, and that one is checked and repaired.
    const { wanted, present: component = wanted } = await findGameRuntime(version, java, {
      chosen,
    });
    const { success } = await java.verifyAndRepair(
      component,
      () => log.warn(`Java runtime "${component}" is damaged. Repairing...`),
      { useCache: false },
    );
    return success;
  } catch (error) {
    log.warn('Java runtime verification failed:', errorMessage(error));
    // A check that couldn't be carried out isn't reported as a failed repair. That is left to a
    // result without success.
    return true;
  }
}
