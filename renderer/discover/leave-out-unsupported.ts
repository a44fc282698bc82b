/*
 * Splits items by whether the instance's game takes their content type, returns those it takes and
 * shows a single toast for the rest.
 */
import { takesContent } from '../../bridge/game-types.ts';
import type { ContentType } from '../../bridge/records/content.ts';
import { LONG_TOAST_DURATION_MS, toastStore } from '../base/toasts/toast-store.svelte.ts';
import { instancesStore } from '../library/instances/instances-store.svelte.ts';
import { unsupportedText } from './compatibility.ts';

/** Returns the items that the instance's game can load, and tells the user if there are others. */
export function leaveOutUnsupported<Item>(
  instanceId: string,
  items: readonly Item[],
  typeOf: (item: Item) => ContentType,
): readonly Item[] {
  const instance = instancesStore.getById(instanceId);
  // Without the instance there is nothing to judge by, so everything passes.
  if (!instance) return items;
  const taken = items.filter((item) => takesContent(instance, typeOf(item)));
  if (taken.length === items.length) return items;
  const unsupported = items.filter((item) => !taken.includes(item));
  // The shader text needs shaders alone: a shader left out together with a mod gets the text for
  // mods.
  const areShaders = unsupported.every((item) => typeOf(item) === 'shader');
  toastStore.push({
    icon: 'alert-triangle',
    ...unsupportedText(instance, areShaders ? 'shader' : 'mod'),
    durationMs: LONG_TOAST_DURATION_MS,
  });
  return taken;
}
