/*
 * Defines the entries of the navigation as constants, grouped into main, secondary and bottom
 * lists with the friends entry by itself. Labels are message keys and not texts, so the constants
 * don't depend on the language.
 */
import type { LucideIcon } from '@lucide/svelte';
import Archive from '@lucide/svelte/icons/archive';
import Compass from '@lucide/svelte/icons/compass';
import Globe from '@lucide/svelte/icons/globe';
import LayoutDashboard from '@lucide/svelte/icons/layout-dashboard';
import Plus from '@lucide/svelte/icons/plus';
import Settings from '@lucide/svelte/icons/settings';
import Shirt from '@lucide/svelte/icons/shirt';
import Users from '@lucide/svelte/icons/users';
import { programInfo } from '../../base/program-info.svelte.ts';
import type { PageId } from '../../base/routing/navigation-store.svelte.ts';
import type { MessageKey } from '../../messages/messages.ts';

export interface NavItem {
  /** The last three open a dialog or a drawer. */
  id: PageId | 'newInstance' | 'settings' | 'friends';
  label: MessageKey;
  icon: LucideIcon;
}

/**
 * Not exported: other modules get these entries through `mainNavItems`, which may leave one out.
 */
const MAIN_NAV_ITEMS: readonly NavItem[] = [
  { id: 'dashboard', label: 'nav_dashboard', icon: LayoutDashboard },
  { id: 'discoverContent', label: 'nav_discover_content', icon: Compass },
  { id: 'servers', label: 'nav_servers', icon: Globe },
  { id: 'customization', label: 'nav_customization', icon: Shirt },
  { id: 'library', label: 'nav_library', icon: Archive },
];

/** Leaves out the servers page if this build has no list of public servers. */
export function mainNavItems(): readonly NavItem[] {
  // The feature is read at each call and not once when the module loads. Entries other than
  // 'servers' pass without looking at it.
  return MAIN_NAV_ITEMS.filter(({ id }) => id !== 'servers' || programInfo.features.servers);
}

export const SECONDARY_NAV_ITEMS: readonly NavItem[] = [
  { id: 'newInstance', label: 'nav_new_instance', icon: Plus },
];

export const BOTTOM_NAV_ITEMS: readonly NavItem[] = [
  { id: 'settings', label: 'nav_settings', icon: Settings },
];

/**
 * Belongs to none of the lists, so code that goes through them doesn't meet it and has to place it
 * itself.
 */
export const FRIENDS_NAV_ITEM: NavItem = {
  id: 'friends',
  label: 'friends_panel_title',
  icon: Users,
};
