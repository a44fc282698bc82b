import path from 'node:path';
import { systemClock, type Clock } from '../../base/clock.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { getPlatform } from '../../platform/current.ts';
import type { Tray } from '../../platform/platform.ts';
import { APP_ICON_FILE, RESOURCES_DIR } from '../paths.ts';
import { getGames } from '../registry.ts';
import { isAnyWindowVisible } from './any-window.ts';

const log = createLogger('Windows/Tray');

/** For the menu bar of macOS, which recolours such pictures. So far, no icon is shown there. */
const MAC_ICON_FILE = path.join(RESOURCES_DIR, 'tray', 'trayTemplate.png');

/** At login some desktops show their tray after the program has started. */
const TRAY_PATIENCE_MS = 20_000;

let tray: Tray | undefined;

/** Whether an icon can bring a hidden window back. */
export function hasTray(): boolean {
  return tray?.isShown ?? false;
}

export interface TrayActions {
  show: () => void;
  /** For a program that was started hidden, and has no tray icon to bring its window back. */
  showMinimized: () => void;
  quit: () => void;
}

export class TrayManager {
  readonly #actions: TrayActions;
  readonly #clock: Clock;
  #creation: Promise<void> | undefined;

  constructor(actions: TrayActions, clock: Clock = systemClock) {
    this.#actions = actions;
    this.#clock = clock;
  }

  create(): Promise<void> {
    return (this.#creation ??= this.#create());
  }

  async #create(): Promise<void> {
    log.info('Creating system tray');
    const { show, quit } = this.#actions;
    const wasStartedUnseen = !isAnyWindowVisible();
    tray = await getPlatform().shell.createTray({
      iconFile: platformInfo.isMacOS ? MAC_ICON_FILE : APP_ICON_FILE,
      tooltip: 'Tarnwick',
      menu: [{ label: 'Show Tarnwick', run: show }, 'separator', { label: 'Quit', run: quit }],
      onClick: show,
    });
    if (tray.isShown) return;
    log.info('This desktop has no tray; closing the window ends the program');
    // Only a window that started hidden is shown: one that the player has closed stays closed.
    if (wasStartedUnseen) this.#clock.after(TRAY_PATIENCE_MS, () => this.#showLostWindow());
  }

  /** On a desktop without a tray, nobody could reach a program that has no window. */
  #showLostWindow(): void {
    if (!hasTray() && !isAnyWindowVisible() && getGames().getRunningCount() === 0)
      this.#actions.showMinimized();
  }
}
