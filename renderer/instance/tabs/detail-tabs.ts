import type { LucideIcon } from '@lucide/svelte';
import FolderOpen from '@lucide/svelte/icons/folder-open';
import Globe from '@lucide/svelte/icons/globe';
import Image from '@lucide/svelte/icons/image';
import Layers from '@lucide/svelte/icons/layers';
import SquareTerminal from '@lucide/svelte/icons/square-terminal';
import { m, type Message } from '../../messages/messages.ts';

/** The tabs of an instance's page, in the order that they have until the user changes it. */
const DETAIL_TAB_IDS = ['content', 'worlds', 'screenshots', 'files', 'console'] as const;

export type DetailTabId = (typeof DETAIL_TAB_IDS)[number];

/** One tab of any detail page, as its bar shows it. */
export interface DetailTabItem<Id extends string = string> {
  id: Id;
  label: string;
  icon: LucideIcon;
}

/** The user's layout, which holds for all instances. */
export interface DetailTabsConfig {
  /** All tabs, the hidden ones too. */
  readonly order: readonly DetailTabId[];
  /** Never all of them. */
  readonly hidden: readonly DetailTabId[];
  /** The visible tab that a page opens with: the console only if all other tabs are hidden. */
  readonly defaultTab: DetailTabId;
}

const LOOKS: Record<DetailTabId, { label: Message; icon: LucideIcon }> = {
  content: { label: m.instance_content, icon: Layers },
  worlds: { label: m.instance_worlds, icon: Globe },
  screenshots: { label: m.instance_gallery, icon: Image },
  files: { label: m.instance_files, icon: FolderOpen },
  console: { label: m.game_card_console, icon: SquareTerminal },
};

/** Returns the tab with its label in the current language. */
export function detailTabItem(id: DetailTabId): DetailTabItem<DetailTabId> {
  const { label, icon } = LOOKS[id];
  return { id, label: label(), icon };
}

/** Makes a layout out of anything: a stored text may be old, damaged or edited by hand. */
export function normalizeDetailTabsConfig(value: unknown): DetailTabsConfig {
  const wanted = (typeof value === 'object' && value !== null ? value : {}) as Partial<
    Record<keyof DetailTabsConfig, unknown>
  >;
  const order = [...new Set([...(knownTabs(wanted.order) ?? []), ...DETAIL_TAB_IDS])];
  const listed = knownTabs(wanted.hidden) ?? ['console'];
  const hidden = listed.length === order.length ? [] : listed;
  const visible = order.filter((id) => !hidden.includes(id));
  const openable = visible.filter((id) => id !== 'console');
  const defaultTab =
    openable.find((id) => id === wanted.defaultTab) ?? openable[0] ?? visible[0] ?? 'content';
  return { order, hidden, defaultTab };
}

function knownTabs(value: unknown): DetailTabId[] | undefined {
  if (!Array.isArray(value)) return undefined;
  return [...new Set(value)].filter((id): id is DetailTabId => DETAIL_TAB_IDS.includes(id));
}
