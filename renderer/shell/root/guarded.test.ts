/*
 * Checks that `Guarded` replaces content that fails to draw with an error message, and tries again
 * on request or after a change of page.
 */
import { createRawSnippet, flushSync } from 'svelte';
import { beforeEach, expect, test, vi } from 'vitest';
import { navigationStore } from '../../base/routing/navigation-store.svelte.ts';
import { press, show } from '../../base/testing/shown-components.ts';
import Guarded from './Guarded.svelte';

/**
 * Decides whether the snippet throws. It is a plain variable, so changing it redraws nothing; the
 * act under test has to do that.
 */
let isBroken: boolean;

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  isBroken = true;
  const children = createRawSnippet(() => ({
    render: () => {
      if (isBroken) throw new Error('An odd entry');
      return '<p>The page</p>';
    },
  }));
  show(Guarded, { children });
  expect(document.body.textContent).toContain('Something went wrong');
});

test.each([
  ['the player asks for it', () => press('Try Again')],
  ['the player goes elsewhere', () => flushSync(() => navigationStore.navigateTo('library'))],
])('what could not be drawn is drawn anew when %s', (_name, act) => {
  isBroken = false;
  act();
  expect(document.body.textContent.trim()).toBe('The page');
});
