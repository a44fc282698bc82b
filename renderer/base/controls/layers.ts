/**
 * How high things lie above the page. Native popovers (lists, menus, tooltips) are above all of
 * these, in the browser's own top layer.
 */
export const LAYER_HEIGHTS = {
  base: 50,
  /** A dialog opened from another dialog. */
  elevated: 60,
  /** Dialogs of the whole program, such as the alert. */
  overlay: 100,
  toasts: 105,
  /** What must not be covered. */
  critical: 110,
} as const;

export type ModalLayer = Exclude<keyof typeof LAYER_HEIGHTS, 'toasts'>;

export interface Layer {
  element: HTMLElement;
  height: number;
  onEscape: () => void;
  /** A restart may close the layer: nothing in it would be lost. */
  isDispensable?: boolean;
}

let layers: Layer[] = [];
const listeners = new Set<() => void>();

/**
 * Puts a layer above the page: Escape reaches only the topmost one, and what lies below can't
 * take the focus. Returns the function that takes the layer away.
 */
export function openLayer(layer: Layer): () => void {
  if (layers.length === 0) window.addEventListener('keydown', handleKey);
  // If two layers have the same height, the later one is above the other.
  layers = [...layers, layer].sort((a, b) => a.height - b.height);
  shieldLowerLayers();
  for (const listener of listeners) listener();
  return () => {
    layers = layers.filter((other) => other !== layer);
    layer.element.inert = false;
    if (layers.length === 0) window.removeEventListener('keydown', handleKey);
    shieldLowerLayers();
  };
}

export function isPageCovered(): boolean {
  return layers.length > 0;
}

/** Returns whether a restart would lose something in an open layer. */
export function isAnythingToLose(): boolean {
  return layers.some(({ isDispensable }) => !isDispensable);
}

/** Returns the function that stops listening. */
export function onLayerOpened(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function handleKey(event: KeyboardEvent): void {
  // Something else may have handled the key already, such as a field that ends its editing.
  if (event.key !== 'Escape' || event.repeat || event.defaultPrevented) return;
  if (isPopoverOpen()) return;
  layers.at(-1)?.onEscape();
}

/** Callers ignore Escape while a popover is open: the browser closes the popover with that key. */
export function isPopoverOpen(): boolean {
  return document.querySelector('[popover]:not([popover="manual"]):popover-open') !== null;
}

function shieldLowerLayers(): void {
  const page = document.getElementById('app');
  if (page) page.inert = layers.length > 0;
  for (const layer of layers) layer.element.inert = layer !== layers.at(-1);
}
