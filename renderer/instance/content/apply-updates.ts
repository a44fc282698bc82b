import type { ModUpdate } from '../../../bridge/records/content.ts';
import { toastFailure } from '../../base/toasts/toast-store.svelte.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { m } from '../../messages/messages.ts';

/** Returns whether all updates worked; the user is told when some didn't. */
export async function applyUpdates(
  ...request: [instanceId: string, updates: readonly ModUpdate[], options?: ApplyOptions]
): Promise<boolean> {
  const [instanceId] = request;
  if (downloadsStore.isInstanceInstalling(instanceId)) {
    toastFailure(m.install_fail_busy());
    return false;
  }
  const { applied, failed } = await contentStore.applyUpdates(...request);
  // Either `downloadsStore` has already shown this error, or the user has cancelled the updates.
  if (downloadsStore.getInstanceDownload(instanceId)?.status === 'error') return false;
  if (failed === 0) return true;
  toastFailure(m.content_bulk_partial_toast({ ok: applied, failed }));
  return false;
}

type ApplyOptions = Parameters<typeof contentStore.applyUpdates>[2];
