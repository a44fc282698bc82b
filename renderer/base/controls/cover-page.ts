import { openLayer, type Layer } from './layers.ts';
import { trapFocus } from './trap-focus.ts';

/**
 * Makes an element the topmost thing: it has the keyboard, and what lies below can't be reached.
 * The function answered ends that; calling it again does nothing.
 */
export function coverPage(layer: Layer): () => void {
  const releaseFocus = trapFocus(layer.element);
  const closeLayer = openLayer(layer);
  let isOpen = true;
  return () => {
    if (!isOpen) return;
    isOpen = false;
    closeLayer();
    releaseFocus();
  };
}
