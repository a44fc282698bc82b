import type { InstanceRecord, LauncherVisibility } from '../../../bridge/records/instances.ts';
import { appSettings } from '../../core/settings.ts';
import { isAnyWindowVisible } from '../../core/windows/any-window.ts';
import { hasTray } from '../../core/windows/tray.ts';
import { getPlatform } from '../../platform/current.ts';
import type { PlatformWindow, Unsubscribe } from '../../platform/platform.ts';

/** Takes the launcher's windows out of the way while games run. */
export class LauncherWindows {
  readonly #away = new Set<PlatformWindow>();
  #stopWatching: Unsubscribe[] = [];
  #quitsWithLastGame = false;

  gameStarted(instance: InstanceRecord): void {
    const visibility = visibilityOf(instance);
    if (visibility === 'keep') return;
    // Without a tray icon, "hide" only minimises the windows, so that the player can reach them.
    const areHidden = visibility === 'close' || hasTray();
    for (const window of getPlatform().windows.list()) {
      if (!window.isVisible) continue;
      this.#away.add(window);
      if (areHidden) window.hide();
      else window.minimize();
    }
    if (visibility === 'close') this.#quitWithLastGame();
  }

  /** Hides the window. The launcher ends after the last game, unless a window is visible then. */
  closeAfterLastGame(window: PlatformWindow): void {
    this.#away.add(window);
    window.hide();
    this.#quitWithLastGame();
  }

  bringBack(): void {
    this.#keepOpen();
    for (const window of this.#away) {
      if (window.isMinimized) window.restore();
      else window.show({ focus: false });
    }
    this.#away.clear();
  }

  /** False while a window is visible, since the player may be using it. */
  get quitsWithLastGame(): boolean {
    return this.#quitsWithLastGame && !isAnyWindowVisible();
  }

  /** The launcher closes with the last game, unless the player brings a window back before. */
  #quitWithLastGame(): void {
    this.#keepOpen();
    this.#quitsWithLastGame = true;
    this.#stopWatching = getPlatform()
      .windows.list()
      .map((window) => window.on('shown', () => this.#keepOpen()));
  }

  #keepOpen(): void {
    this.#quitsWithLastGame = false;
    for (const stop of this.#stopWatching.splice(0)) stop();
  }
}

function visibilityOf({ launcherVisibility }: InstanceRecord): LauncherVisibility {
  return launcherVisibility ?? (appSettings.minimizeOnLaunch ? 'hide' : 'keep');
}
