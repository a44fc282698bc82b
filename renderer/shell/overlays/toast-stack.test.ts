/*
 * Checks that a fast series of clicks dismisses a whole stack of toasts.
 */
import { flushSync } from 'svelte';
import { expect, test } from 'vitest';
import { show } from '../../base/testing/shown-components.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import ToastStack from './ToastStack.svelte';

test('quick presses in one place close one notice after the other', () => {
  show(ToastStack, {});
  for (const title of ['Copied', 'Saved', 'Updated']) toastStore.push({ title });
  flushSync();
  // A browser counts quick clicks at one spot in `detail`, so the three buttons receive 1, 2 and
  // 3, and the later clicks must close their notices too.
  for (const [index, button] of document.querySelectorAll('[aria-label="Close"]').entries()) {
    button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: index + 1 }));
  }
  expect(toastStore.items).toEqual([]);
});
