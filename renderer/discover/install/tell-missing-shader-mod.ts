import { getGameType } from '../../../bridge/game-types.ts';
import { isKeptAside } from '../../../bridge/kept-aside.ts';
import type { ContentItem } from '../../../bridge/records/content.ts';
import { api } from '../../base/api.ts';
import { LONG_TOAST_DURATION_MS, toastStore } from '../../base/toasts/toast-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { m } from '../../messages/messages.ts';

/**
 * Finds shader mods by name: players often get them from sites that the launcher doesn't know.
 * Also matches game versions that include OptiFine, such as "ForgeOptiFine 1.12.2".
 */
const SHADER_MOD = /opti(?:fine|fabric)|(?:^|[^a-z])(?:iris|oculus|angelica|shaders?[ _-]*mod)/i;

/** For an instance that has got a shader: warns if it has no mod that loads shaders. */
export async function tellMissingShaderMod(instanceId: string): Promise<void> {
  const instance = instancesStore.getById(instanceId);
  if (!instance || !getGameType(instance.gameType)?.modsInstallable) return;
  if (SHADER_MOD.test(instance.versionId)) return;
  try {
    const [files, { content }] = await Promise.all([
      api.instances.listMods(instanceId),
      api.content.manifest.get(instanceId),
    ]);
    // Mods in subfolders are listed only in the manifest.
    const isMod = (item: ContentItem) => item.contentType === 'mod' && !isKeptAside(instance, item);
    const mods = [...files, ...content.filter(isMod)];
    if (mods.some(({ enabled, filename }) => enabled && SHADER_MOD.test(filename))) return;
  } catch (error) {
    console.warn('Whether there is a shader mod is unknown:', error);
    return;
  }
  toastStore.push({
    icon: 'alert-triangle',
    title: m.shader_mod_missing_title(),
    body: m.shader_mod_missing_message(),
    durationMs: LONG_TOAST_DURATION_MS,
  });
}
