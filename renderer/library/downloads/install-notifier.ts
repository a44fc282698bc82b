/*
 * Shows a desktop notice when an installation completes or fails. Completions come through the
 * downloads store, which has updated its row by then and also passes on work that ended without a
 * back end event. Failures come directly from the back end, because the store's failure listeners
 * receive only an id, not the reason needed here.
 */
import type { InstallationFailed } from '../../../bridge/records/installation.ts';
import { api } from '../../base/api.ts';
import { m } from '../../messages/messages.ts';
import { downloadsStore } from './downloads-store.svelte.ts';

/** Desktop notices about installations that ended, for users who look elsewhere meanwhile. */
class InstallNotifier {
  /** Returns the function that stops listening. Call `downloadsStore.initializeListeners` first. */
  initializeListeners(): () => void {
    const subscriptions = [
      downloadsStore.onCompletion(announceCompletion),
      api.installation.onError(announceFailure),
    ];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }
}

function announceCompletion(instanceId: string): void {
  const row = downloadsStore.getInstanceDownload(instanceId);
  // Content such as mods completes without a notice, and so does an id that has no row.
  if (row?.kind !== 'install') return;
  api.notifications.show({
    event: 'download-complete',
    title: m.notification_download_complete_title(),
    body: m.notification_download_complete_body({ name: row.instanceName }),
  });
}

function announceFailure({ instanceId, instanceName, installFailure }: InstallationFailed): void {
  const reason = installFailure?.reason;
  if (reason === 'cancelled' || reason === 'duplicate_source') return;
  // `||` makes an empty name fall back to the row's name too.
  const name = instanceName || downloadsStore.getInstanceDownload(instanceId)?.instanceName;
  if (!name) return;
  api.notifications.show({
    event: 'install-failed',
    title: m.notification_install_failed_title(),
    body: m.notification_install_failed_body({ name }),
  });
}

export const installNotifier = new InstallNotifier();
