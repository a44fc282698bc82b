import type { AppSettings } from '../../../bridge/records/settings.ts';
import type { VersionManifest } from '../../../bridge/records/versions.ts';
import { m } from '../../messages/messages.ts';
import { api } from '../api.ts';
import { toastStore } from '../toasts/toast-store.svelte.ts';

const FIRST_CHECK_MS = 30_000;
const CHECK_INTERVAL_MS = 3 * 60 * 60 * 1000;

const NEWS = {
  release: {
    memory: 'lastNotifiedRelease',
    setting: 'notifyGameRelease',
    title: m.notification_game_release_title,
    body: m.notification_game_release_body,
  },
  snapshot: {
    memory: 'lastNotifiedSnapshot',
    setting: 'notifyGameSnapshot',
    title: m.notification_game_snapshot_title,
    body: m.notification_game_snapshot_body,
  },
} as const;

export class GameReleaseNotifier {
  /** Returns the function that stops the checks. */
  start(): () => void {
    const first = setTimeout(() => void this.check(), FIRST_CHECK_MS);
    const later = setInterval(() => void this.check(), CHECK_INTERVAL_MS);
    return () => {
      clearTimeout(first);
      clearInterval(later);
    };
  }

  async check(): Promise<void> {
    if (!api.net.isOnline()) return;
    try {
      const { latest } = await api.versions.getVanilla();
      if (!latest) return;
      const settings = await api.settings.getAll();
      await this.#tell('release', latest, settings);
      await this.#tell('snapshot', latest, settings);
    } catch (error) {
      console.debug('New versions of the game are unknown until the next check:', error);
    }
  }

  /** Tells of each version once. The first one that this launcher ever sees is no news. */
  async #tell(
    kind: keyof typeof NEWS,
    latest: VersionManifest['latest'],
    settings: AppSettings,
  ): Promise<void> {
    const { memory, setting, title, body } = NEWS[kind];
    const version = latest[kind];
    const last = settings[memory];
    if (!version || version === last) return;
    await api.settings.set({ [memory]: version });
    // Until a newer snapshot comes out, the latest release also counts as the latest snapshot.
    if (last === '' || (kind === 'snapshot' && version === latest.release)) return;
    const notice = { title: title({ version }), body: body() };
    api.notifications.show({ event: `game-${kind}`, ...notice });
    // The desktop shows no notice while the launcher is in front, so a toast says the same.
    const isWanted = settings.notificationsEnabled && settings[setting];
    if (isWanted) toastStore.push({ icon: 'gamepad-2', ...notice });
  }
}

export const gameReleaseNotifier = new GameReleaseNotifier();
