import { contentLoadersFor, withLoadersInCommon } from '../../../bridge/game-types.ts';
import type { ContentSource, ContentType } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';

/** The loaders whose mods an instance runs; none when it can't take mods. */
export function instanceContentLoaders(
  instance: Pick<InstanceRecord, 'modLoaders' | 'gameType' | 'minecraftVersion'>,
): string[] {
  return withLoadersInCommon(instancePackLoaders(instance), instance.minecraftVersion);
}

/** The loaders whose modpacks fit an instance. NeoForge may run Forge mods, but no Forge packs. */
export function instancePackLoaders({
  modLoaders,
  gameType,
}: Pick<InstanceRecord, 'modLoaders' | 'gameType'>): string[] {
  return modLoaders?.length ? modLoaders : contentLoadersFor(gameType, { forInstall: true });
}

/**
 * The loaders of data packs and resource packs on Modrinth. Modrinth counts packs for "vanilla" and
 * "canvas" as shaders, but the game loads them as resource packs. Filtering by these loaders leaves
 * out the mods and the other shaders that the same project may have.
 */
const MODRINTH_PACK_LOADERS: Partial<Record<ContentType, readonly string[]>> = {
  datapack: ['datapack'],
  resourcepack: ['minecraft', 'vanilla', 'canvas'],
};

/** Returns the loaders by which to filter an item's versions on a platform; empty for no filter. */
export function loadersForItem(
  type: ContentType,
  instanceLoaders: readonly string[],
  source: ContentSource,
): string[] {
  if (type === 'mod') return [...instanceLoaders];
  return source === 'modrinth' ? [...(MODRINTH_PACK_LOADERS[type] ?? [])] : [];
}
