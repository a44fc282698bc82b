import { contentLoadersFor, withLoadersInCommon } from '../../../bridge/game-types.ts';
import type { ContentSource, ContentType } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';

/** The loaders whose mods an instance runs; none when it can't take mods. */
export function instanceContentLoaders(
  instance: Pick<InstanceRecord, 'modLoaders' | 'gameType' | 'minecraftVersion'>,
): string[] {
  return withLoadersInCommon(instancePackLoaders(instance), instance.minecraftVersion);
}

/** The loaders whose modpacks an instance runs: a pack brings its loader along. */
export function instancePackLoaders({
  modLoaders,
  gameType,
}: Pick<InstanceRecord, 'modLoaders' | 'gameType'>): string[] {
  return modLoaders?.length ? modLoaders : contentLoadersFor(gameType, { forInstall: true });
}

/**
 * The loaders of packs on Modrinth, where the same project may also have mods and shaders. Modrinth counts
 * resource packs for "vanilla" and "canvas" as shaders.
 */
const MODRINTH_PACK_LOADERS: Partial<Record<ContentType, readonly string[]>> = {
  datapack: ['datapack'],
  resourcepack: ['minecraft', 'vanilla', 'canvas'],
};

/** The loaders by which a platform is asked for versions of an item: only mods depend on them. */
export function loadersForItem(
  type: ContentType,
  instanceLoaders: readonly string[],
  source: ContentSource,
): string[] {
  if (type === 'mod') return [...instanceLoaders];
  return source === 'modrinth' ? [...(MODRINTH_PACK_LOADERS[type] ?? [])] : [];
}
