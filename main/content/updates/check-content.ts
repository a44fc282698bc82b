import { contentTypeOf, takesContent } from '../../../bridge/game-types.ts';
import { isKeptAside } from '../../../bridge/kept-aside.ts';
import { mainFileOf } from '../../../bridge/main-file.ts';
import {
  CONTENT_PLATFORMS,
  type ContentItem,
  type ContentPlatform,
  type ModUpdate,
  type ModUpdateCheckResult,
  type ProjectVersion,
} from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { pathWhen } from '../../../bridge/switched-off.ts';
import { errorMessage } from '../../base/errors.ts';
import { getInstances } from '../../core/registry.ts';
import { appSettings } from '../../core/settings.ts';
import { versionlessKey } from '../manager/content-folders.ts';
import { isFromProject } from '../manager/content-selectors.ts';
import { modpackItems } from '../manager/modpack-link.ts';
import type { UpdateCheckOptions } from '../platforms/platform-client.ts';
import { loadUpdateCheckCache, saveUpdateCheckCache } from './update-cache.ts';
import { updateCandidates } from './update-candidates.ts';
import { gameVersionOf, log, type CheckOptions, type UpdateTools } from './update-tools.ts';

/** Asks the platforms for newer versions of what is installed, and remembers the answer. */
export async function checkContentUpdates(
  instanceId: string,
  { forceRefresh = false }: CheckOptions,
  tools: UpdateTools,
): Promise<ModUpdateCheckResult> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return { instanceId, updates: [], checked: 0, errors: 0 };
  const items = itemsToCheck(instance, tools);
  const includePrereleases = appSettings.allowUnstableModUpdates;
  const options = { includePrereleases, bypassCache: forceRefresh };
  const checks = await Promise.all(
    CONTENT_PLATFORMS.map((platform) => checkPlatform(platform, instance, items, options, tools)),
  );
  const found = checks.flatMap((check) => check.updates);
  const errors = checks.reduce((sum, check) => sum + check.errors, 0);
  const answer = { instanceId, checked: items.length, errors };
  if (errors > 0 && found.length === 0) return { ...answer, updates: [] };

  const silent = CONTENT_PLATFORMS.filter((_platform, index) => checks[index]!.errors > 0);
  const known = loadUpdateCheckCache(instanceId).mods;
  // If a platform can't be asked now, the updates that it told of before still count.
  const stillKnown =
    known?.includePrereleases === includePrereleases
      ? known.updates.filter(({ source }) => silent.includes(source))
      : [];
  const updates = [...found, ...stillKnown.flatMap((update) => asInstalled(update, items))];
  const checkedAt = tools.clock.now();
  saveUpdateCheckCache(instanceId, { mods: { checkedAt, includePrereleases, updates } });
  return { ...answer, updates };
}

/** Leaves out a linked modpack's content, unless the player allows updating it without the pack. */
function itemsToCheck(instance: InstanceRecord, { content }: UpdateTools): ContentItem[] {
  const manifest = content.getManifest(instance.id);
  const isOfPack = modpackItems(manifest);
  const items = manifest.content
    .filter((item) => !isKeptAside(instance, item))
    .map((item) => (isOfPack(item) ? { ...item, origin: 'modpack' as const } : item));
  const isPackLed = manifest.modpackLink?.status === 'linked' && !instance.allowModpackModUpdates;
  // A switched-off item isn't checked while another version of the same project is in use.
  const inUse = items.filter(({ enabled }) => enabled);
  const isSpare = (item: ContentItem) =>
    !item.enabled && inUse.some((other) => isFromProject(other, item));
  return items.filter(
    (item) =>
      takesContent(instance, item.contentType) &&
      !(isPackLed && item.origin === 'modpack') &&
      !isSpare(item),
  );
}

async function checkPlatform(
  platform: ContentPlatform,
  instance: InstanceRecord,
  items: readonly ContentItem[],
  options: UpdateCheckOptions,
  { platforms }: UpdateTools,
): Promise<{ updates: ModUpdate[]; errors: number }> {
  const candidates = await updateCandidates(instance, items, platform);
  if (candidates.length === 0) return { updates: [], errors: 0 };
  try {
    const gameVersion = await gameVersionOf(instance);
    const newest = await platforms[platform].checkUpdates(candidates, gameVersion, options);
    const updates = [...newest].flatMap(([key, latestVersion]): ModUpdate[] => {
      const mod = items.find(({ filePath }) => filePath === key);
      if (!mod || isOfOther(mod, latestVersion, items)) return [];
      return [{ mod, latestVersion, source: platform, contentType: mod.contentType }];
    });
    return { updates, errors: 0 };
  } catch (error) {
    log.warn(`Failed to check ${instance.id} on ${platform}:`, errorMessage(error));
    return { updates: [], errors: candidates.length };
  }
}

/**
 * Whether the new version is for another pack than the installed item: a project can have several.
 * Shaders and resource packs are told apart by their loaders, other packs by their file names. File
 * names count only if the player has the other pack too: an update must not give it to him twice.
 */
function isOfOther(
  item: ContentItem,
  version: ProjectVersion,
  items: readonly ContentItem[],
): boolean {
  if (item.contentType === 'mod') return false;
  const kindOf = (file: Pick<ContentItem, 'loaders'>) => contentTypeOf({ type: 'shader' }, file);
  if (item.loaders.length > 0 && kindOf(item) !== kindOf(version)) return true;
  const name = versionlessKey(mainFileOf(version)?.filename ?? '');
  const isCalledSo = ({ filename }: ContentItem): boolean => versionlessKey(filename) === name;
  const others = items.filter((other) => isFromProject(other, item));
  return !isCalledSo(item) && others.some(isCalledSo);
}

/** Returns the update with the item as it is now. Empty if its version is no longer installed. */
function asInstalled(update: ModUpdate, items: readonly ContentItem[]): ModUpdate[] {
  const { filePath, versionId } = update.mod;
  const mod = items.find(
    (item) =>
      item.versionId === versionId && pathWhen(true, item.filePath) === pathWhen(true, filePath),
  );
  return mod ? [{ ...update, mod }] : [];
}
