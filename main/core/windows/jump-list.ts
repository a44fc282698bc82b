/*
 * Turns a list of recent instances into tasks that each launch one of them, and hands these to the
 * platform's shell. A new list is filtered, shortened and named, then compared with the last one
 * by a signature. Only a difference leads to icon files being written and the jump list being set.
 * Outside Windows nothing happens.
 */
import type { JumpListItem } from '../../../bridge/records/window.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { service } from '../../base/service.ts';
import { getPlatform } from '../../platform/current.ts';
import type { JumpListTask } from '../../platform/platform.ts';
import { isCommandLineInstanceId, launchInstanceArg } from '../command-line.ts';
import { writeShortcutIcon } from './shortcut-icon.ts';

const log = createLogger('Windows/JumpList');

const CATEGORY = 'Recent Instances';
const MAX_ITEMS = 5;

/** The recent instances in the menu of the program's taskbar button (Windows). */
export class JumpListManager {
  readonly #isWindows: boolean;
  /**
   * Starts undefined, which differs even from the empty list's signature, so a first call without
   * items still clears the list.
   */
  #signature: string | undefined;

  constructor(options: { isWindows: boolean }) {
    this.#isWindows = options.isWindows;
  }

  async setRecents(items: readonly JumpListItem[]): Promise<void> {
    if (!this.#isWindows) return;
    // Filtering comes before the cut, so an unusable item doesn't take up one of the five places.
    const kept = items.filter(isUsable).slice(0, MAX_ITEMS).map(named);
    const signature = kept
      .map(({ id, name, iconPng }) => `${id}:${name}:${iconPng ? 1 : 0}`)
      .join('|');
    if (signature === this.#signature) return;
    // Set before the first await, so an equal call that arrives while icons are being written
    // returns early.
    this.#signature = signature;

    const { shell } = getPlatform();
    if (kept.length === 0) {
      await shell
        .setJumpList(CATEGORY, [])
        .catch((error: unknown) => log.warn('Failed to clear:', error));
      return;
    }
    // An item that fails becomes undefined and is dropped here. The others keep their order.
    const tasks = (await Promise.all(kept.map(taskFor))).filter((task) => task !== undefined);
    if (tasks.length === 0) return;
    await shell
      .setJumpList(CATEGORY, tasks)
      .catch((error: unknown) => log.debug('setJumpList rejected:', error));
  }
}

export const getJumpListManager = service(
  () => new JumpListManager({ isWindows: platformInfo.isWindows }),
);

function isUsable(item: JumpListItem | null): boolean {
  // For null the optional chaining yields undefined, so the first test already fails and the name
  // is never read.
  return (
    typeof item?.id === 'string' &&
    typeof item.name === 'string' &&
    isCommandLineInstanceId(item.id)
  );
}

function named(item: JumpListItem): JumpListItem {
  return { ...item, name: item.name.trim() || item.id };
}

async function taskFor(item: JumpListItem): Promise<JumpListTask | undefined> {
  try {
    const icon = await writeShortcutIcon(item.id, item.iconPng);
    return {
      title: item.name,
      description: item.name,
      args: [launchInstanceArg(item.id)],
      iconFile: icon.path,
    };
  } catch (error) {
    log.warn(`Failed to prepare item for ${item.id}:`, error);
    return undefined;
  }
}
