import type { RemovedMod } from '../../../bridge/records/security.ts';
import { api } from '../../base/api.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import { m } from '../../messages/messages.ts';

/** Tells the player, only once, which mods the scan before a launch has deleted. */
export async function tellOfRemovedMods(): Promise<void> {
  try {
    const removed = await api.game.takeRemovedMods();
    const isIncompatible = ({ reason }: RemovedMod): boolean => reason === 'incompatible-name';
    announce(
      m.security_mods_removed_title(),
      removed.filter((mod) => !isIncompatible(mod)),
    );
    announce(m.security_mods_incompatible_title(), removed.filter(isIncompatible));
  } catch (error) {
    console.warn('[game-store] Mods that were removed are unknown:', error);
  }
}

/** The notice stays until the player closes it: a malicious mod may already have done harm. */
function announce(title: string, removed: readonly RemovedMod[]): void {
  if (removed.length === 0) return;
  toastStore.push({
    icon: 'alert-triangle',
    title,
    body: removed.map(({ filename }) => filename).join(', '),
    durationMs: Infinity,
  });
}
