import type { LucideIcon } from '@lucide/svelte';
import Braces from '@lucide/svelte/icons/braces';
import Globe from '@lucide/svelte/icons/globe';
import Package from '@lucide/svelte/icons/package';
import Paintbrush from '@lucide/svelte/icons/paintbrush';
import Puzzle from '@lucide/svelte/icons/puzzle';
import Sun from '@lucide/svelte/icons/sun';
import { gameTypesForProjectType, type GameTypeInfo } from '../../bridge/game-types.ts';
import type { ContentType } from '../../bridge/records/content.ts';
import { m, type Message } from '../messages/messages.ts';

interface ContentTypeOption {
  id: ContentType;
  /** In the singular. */
  name: Message;
  /** In the plural. */
  names: Message;
  icon: LucideIcon;
}

/** All types that the platforms offer, in the order in which pickers show them. */
export const CONTENT_TYPE_OPTIONS: readonly ContentTypeOption[] = [
  { id: 'modpack', name: m.filter_modpack, names: m.content_type_modpacks, icon: Package },
  { id: 'mod', name: m.filter_mod, names: m.content_tab_mod, icon: Puzzle },
  {
    id: 'resourcepack',
    name: m.filter_resource_pack,
    names: m.content_tab_resourcepack,
    icon: Paintbrush,
  },
  { id: 'shader', name: m.filter_shader, names: m.content_tab_shader, icon: Sun },
  { id: 'datapack', name: m.filter_data_pack, names: m.content_tab_datapack, icon: Braces },
  { id: 'world', name: m.worlds_name_column, names: m.instance_worlds, icon: Globe },
];

/** In the singular, for headings. */
export function contentTypeName(type: ContentType): string {
  return CONTENT_TYPE_OPTIONS.find(({ id }) => id === type)?.name() ?? type;
}

/** The types of content that can be searched for an instance. */
export function browserContentTypes(browser: {
  offers: (type: ContentType) => boolean;
}): { id: ContentType; name: string }[] {
  return CONTENT_TYPE_OPTIONS.filter(({ id }) => id !== 'modpack' && browser.offers(id)).map(
    ({ id, names }) => ({ id, name: names() }),
  );
}

/** The loaders by which a search for the type can be limited. */
export function loadersOfType(type: ContentType): GameTypeInfo[] {
  return gameTypesForProjectType(type).filter(({ modsInstallable }) => modsInstallable);
}
