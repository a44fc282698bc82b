/*
 * Lists content types with their translated names, leaving out mods and shaders for a loaderless
 * instance.
 */
import type { ContentType } from '../../bridge/records/content.ts';
import { m } from '../messages/messages.ts';

/** What can be looked for to go into an instance. */
export function browserContentTypes(isLoaderless: boolean): { id: ContentType; name: string }[] {
  const types: { id: ContentType; name: string }[] = [
    { id: 'mod', name: m.content_tab_mod() },
    { id: 'resourcepack', name: m.content_tab_resourcepack() },
    { id: 'shader', name: m.content_tab_shader() },
    { id: 'datapack', name: m.content_tab_datapack() },
    { id: 'world', name: m.instance_worlds() },
  ];
  // Filtering keeps the order, so a loaderless instance gets resource packs, data packs and
  // worlds.
  return isLoaderless ? types.filter(({ id }) => id !== 'mod' && id !== 'shader') : types;
}
