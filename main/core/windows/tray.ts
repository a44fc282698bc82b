import path from 'node:path';
import { getPlatform } from '../../platform/current.ts';
import type { Tray } from '../../platform/platform.ts';
import { createLogger } from '../log.ts';
import { APP_ICON_FILE, RESOURCES_DIR } from '../paths.ts';
import { platformInfo } from '../platform-info.ts';

const log = createLogger('Windows/Tray');

/** Drawn in the colour of the menu bar. */
const MAC_ICON_FILE = path.join(RESOURCES_DIR, 'tray', 'trayTemplate.png');

let tray: Tray | undefined;

/** Whether an icon can bring a hidden window back. */
export function hasTray(): boolean {
  return tray?.isShown ?? false;
}

export class TrayManager {
  readonly #actions: { show: () => void; quit: () => void };
  #creation: Promise<void> | undefined;

  constructor(actions: { show: () => void; quit: () => void }) {
    this.#actions = actions;
  }

  create(): Promise<void> {
    return (this.#creation ??= this.#create());
  }

  async #create(): Promise<void> {
    log.info('Creating system tray');
    const { show, quit } = this.#actions;
    tray = await getPlatform().shell.createTray({
      iconFile: platformInfo.isMacOS ? MAC_ICON_FILE : APP_ICON_FILE,
      tooltip: 'Tarnwick',
      menu: [{ label: 'Show Tarnwick', run: show }, 'separator', { label: 'Quit', run: quit }],
      onClick: show,
    });
    if (!tray.isShown) log.info('This desktop has no tray; closing the window ends the program');
  }
}
