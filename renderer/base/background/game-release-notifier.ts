import type { AppSettings } from '../../../bridge/records/settings.ts';
import { m } from '../../messages/messages.ts';
import { api } from '../api.ts';

const FIRST_CHECK_MS = 30_000;
const CHECK_INTERVAL_MS = 3 * 60 * 60 * 1000;

/** Tells the user when a new version of the game comes out. */
export class GameReleaseNotifier {
  /** Answers the function that ends it. */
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
      if (await this.#isNews('lastNotifiedRelease', latest.release, settings)) {
        api.notifications.show({
          event: 'game-release',
          title: m.notification_game_release_title({ version: latest.release }),
          body: m.notification_game_release_body(),
        });
      }
      if (await this.#isNews('lastNotifiedSnapshot', latest.snapshot, settings)) {
        api.notifications.show({
          event: 'game-snapshot',
          title: m.notification_game_snapshot_title({ version: latest.snapshot }),
          body: m.notification_game_snapshot_body(),
        });
      }
    } catch (error) {
      console.debug('New versions of the game are unknown until the next check:', error);
    }
  }

  /** Remembers the version. The first one ever seen is no news. */
  async #isNews(
    memory: 'lastNotifiedRelease' | 'lastNotifiedSnapshot',
    version: string,
    settings: AppSettings,
  ): Promise<boolean> {
    const last = settings[memory];
    if (!version || version === last) return false;
    await api.settings.set({ [memory]: version });
    return last !== '';
  }
}

export const gameReleaseNotifier = new GameReleaseNotifier();
