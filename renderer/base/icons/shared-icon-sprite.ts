import type { LucideIcon } from '@lucide/svelte';
import { mount } from 'svelte';

const ids = new Map<LucideIcon, string>();
let sprite: Element | undefined;

/** Makes the icon once for the whole window. Returns its address for `<use>` elements. */
export function sharedIconAddress(icon: LucideIcon): string {
  let id = ids.get(icon);
  if (!id) {
    id = `shared-icon-${ids.size}`;
    ids.set(icon, id);
    mount(icon, { target: spriteElement(), props: { id } });
  }
  return `#${id}`;
}

function spriteElement(): Element {
  if (!sprite) {
    const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
    svg.setAttribute('aria-hidden', 'true');
    // Without `visibility: hidden`, the Tab key would stop at this element.
    svg.style.cssText = 'position: absolute; width: 0; height: 0; visibility: hidden';
    document.body.append(svg);
    sprite = svg;
  }
  return sprite;
}
