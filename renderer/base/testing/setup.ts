import { afterAll, afterEach, vi } from 'vitest';
import { ignoreStrayKey, ignoreStrayPress } from '../controls/first-press.ts';
import { fakeApi } from './fake-api.ts';

/** Adds browser functions that jsdom lacks. As jsdom draws nothing, animations end at once. */

Element.prototype.animate ??= () => {
  const animation = { cancel() {}, onfinish: null as (() => void) | null, currentTime: 0 };
  queueMicrotask(() => animation.onfinish?.());
  return animation as unknown as Animation;
};

Element.prototype.scrollIntoView ??= () => {};

Element.prototype.getAnimations ??= () => [];

HTMLCanvasElement.prototype.getContext = () => null;

globalThis.CSS ??= {
  escape: (text: string) => text.replace(/[^\w-]/g, '\\$&'),
} as typeof CSS;

globalThis.ResizeObserver ??= class {
  observe() {}
  unobserve() {}
  disconnect() {}
};

globalThis.IntersectionObserver ??= class {
  observe() {}
  disconnect() {}
} as unknown as typeof IntersectionObserver;

Element.prototype.checkVisibility ??= function (this: Element): boolean {
  if (getComputedStyle(this).display === 'none') return false;
  return this.parentElement?.checkVisibility() ?? true;
};

HTMLElement.prototype.showPopover ??= function () {
  tellToggle(this, 'open');
};
HTMLElement.prototype.hidePopover ??= function () {
  tellToggle(this, 'closed');
};

function tellToggle(popover: HTMLElement, newState: string): void {
  for (const type of ['beforetoggle', 'toggle']) {
    popover.dispatchEvent(Object.assign(new Event(type), { newState }));
  }
}

// The windows do this too.
window.addEventListener('click', ignoreStrayPress, true);
window.addEventListener('dblclick', ignoreStrayPress, true);
window.addEventListener('keydown', ignoreStrayKey, true);

afterEach(() => fakeApi.reset());

// Waits for dynamic imports: an import that ends after the tests finds no document, and fails.
afterAll(() => vi.dynamicImportSettled());
