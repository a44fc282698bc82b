/*
 * Runs the share actions for a screenshot and tells the user the outcome in toasts.
 * `shareScreenshot` picks the function from `ACTIONS` and turns anything it throws into `false`,
 * while `copyScreenshotPath` stands apart and handles its own errors.
 */
import { api } from '../../base/api.ts';
import { toastDone, toastFailure } from '../../base/toasts/toast-store.svelte.ts';
import type { ShareAction } from '../../discover/gallery/share-action.ts';
import { m } from '../../messages/messages.ts';
import { copyPath } from '../files/copy-path.ts';

/** Returns false if the action failed or the user cancelled it. */
export async function shareScreenshot(
  instanceId: string,
  name: string,
  action: ShareAction,
): Promise<boolean> {
  try {
    // The `await` is needed: without it, a rejected action would get past this `catch` to the
    // caller.
    return await ACTIONS[action](instanceId, name);
  } catch (error) {
    console.error('Screenshot share action failed:', error);
    return false;
  }
}

export async function copyScreenshotPath(instanceId: string, name: string): Promise<void> {
  try {
    await copyPath(instanceId, screenshotPath(name));
    toastDone(m.common_path_copied());
  } catch (error) {
    console.error('Failed to copy screenshot path:', error);
    toastFailure(m.common_path_copy_failed());
  }
}

/** Returns the path of a screenshot within the instance's folder. */
export function screenshotPath(name: string): string {
  return `screenshots/${name}`;
}

/**
 * The `Record` type demands an entry for each `ShareAction`. The functions above may use this
 * constant because they read it only when called.
 */
const ACTIONS: Readonly<
  Record<ShareAction, (instanceId: string, name: string) => Promise<boolean>>
> = {
  async copy(instanceId, name) {
    const { success } = await api.instances.copyScreenshot(instanceId, name);
    if (success) toastDone(m.screenshot_copied());
    else toastFailure(m.screenshot_copy_failed());
    return success;
  },

  async reveal(instanceId, name) {
    await api.instances.revealFile(instanceId, screenshotPath(name));
    // There is no answer to check here, so only a thrown error counts as failure.
    return true;
  },

  async save(instanceId, name) {
    const answer = await api.instances.saveScreenshotAs(instanceId, name);
    // A cancelled dialog shows no toast, but still returns false.
    if (answer.success) toastDone(m.screenshot_saved());
    else if (!('canceled' in answer)) toastFailure(m.screenshot_save_failed());
    return answer.success;
  },
};
