import type { LucideIcon } from '@lucide/svelte';
import Box from '@lucide/svelte/icons/box';
import Database from '@lucide/svelte/icons/database';
import Image from '@lucide/svelte/icons/image';
import Sun from '@lucide/svelte/icons/sun';
import { m, type Message } from '../../messages/messages.ts';

/** The types in the filter of the content tab, in their order there. */
export const INSTALLED_TYPES = ['mod', 'resourcepack', 'shader', 'datapack'] as const;

export type InstalledType = (typeof INSTALLED_TYPES)[number];

/** "all" is used unless exactly one type is chosen. */
export type InstalledView = InstalledType | 'all';

interface TypeLook {
  label: Message;
  deleteLabel: Message;
  icon: LucideIcon;
}

export const TYPE_LOOKS: Record<InstalledType, TypeLook> = {
  mod: { label: m.content_tab_mod, deleteLabel: m.content_delete_mod, icon: Box },
  resourcepack: {
    label: m.content_tab_resourcepack,
    deleteLabel: m.content_delete_resourcepack,
    icon: Image,
  },
  shader: { label: m.content_tab_shader, deleteLabel: m.content_delete_shader, icon: Sun },
  datapack: {
    label: m.content_tab_datapack,
    deleteLabel: m.content_delete_datapack,
    icon: Database,
  },
};

/** Returns false for types that the filter doesn't have, such as worlds. */
export function isInstalledType(type: string): type is InstalledType {
  return (INSTALLED_TYPES as readonly string[]).includes(type);
}

interface ViewTexts {
  search: Message;
  /** The label of the button that opens the content browser. */
  browse: Message;
  empty: { title: Message; description: Message };
  noMatch: { title: Message; description: Message };
}

export const VIEW_TEXTS: Record<InstalledView, ViewTexts> = {
  all: textsOf('all'),
  mod: textsOf('mod'),
  resourcepack: textsOf('resourcepack'),
  shader: textsOf('shader'),
  datapack: textsOf('datapack'),
};

function textsOf<View extends InstalledView>(view: View): ViewTexts {
  return {
    search: m[`content_search_placeholder_${view}`],
    browse: m[`content_install_cta_${view}`],
    empty: {
      title: m[`content_empty_title_${view}`],
      description: m[`content_empty_desc_${view}`],
    },
    noMatch: {
      title: m[`content_no_found_title_${view}`],
      description: m[`content_no_match_desc_${view}`],
    },
  };
}
