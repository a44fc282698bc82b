/*
 * Tests how a stored layout of the tabs is repaired, how the store keeps the user's changes, and
 * how the editor reacts to the keyboard. The store reads local storage when it is made, so a
 * second store shows what the first one has saved.
 */
import { flushSync } from 'svelte';
import { beforeEach, describe, expect, test } from 'vitest';
import { findButton, show } from '../../base/testing/shown-components.ts';
import { DetailTabsStore } from './detail-tabs-store.svelte.ts';
import { normalizeDetailTabsConfig } from './detail-tabs.ts';
import DetailTabsEditor from './DetailTabsEditor.svelte';

const DEFAULT = {
  order: ['content', 'worlds', 'screenshots', 'files', 'console'],
  hidden: ['console'],
  defaultTab: 'content',
};
const ALL_BUT_CONSOLE = ['content', 'worlds', 'screenshots', 'files'];

// In the old order, the repeated `files` and the unknown `servers` are dropped, and the other tabs
// follow in their default order. As `files` is then the first, pages open with it.
test.each([
  ['nothing', null, DEFAULT],
  ['another kind of value', 'files', DEFAULT],
  [
    'an old order',
    { order: ['files', 'files', 'servers'] },
    {
      ...DEFAULT,
      order: ['files', 'content', 'worlds', 'screenshots', 'console'],
      defaultTab: 'files',
    },
  ],
  ['everything hidden', { hidden: DEFAULT.order }, { ...DEFAULT, hidden: [] }],
  ['nothing hidden', { hidden: [] }, { ...DEFAULT, hidden: [] }],
  ['the console as the first', { hidden: [], defaultTab: 'console' }, { ...DEFAULT, hidden: [] }],
  [
    'a hidden first',
    { hidden: ['content'], defaultTab: 'content' },
    { ...DEFAULT, hidden: ['content'], defaultTab: 'worlds' },
  ],
  [
    'only the console',
    { hidden: ALL_BUT_CONSOLE },
    { ...DEFAULT, hidden: ALL_BUT_CONSOLE, defaultTab: 'console' },
  ],
])('a stored layout with %s is repaired', (_, stored, repaired) => {
  expect(normalizeDetailTabsConfig(stored)).toEqual(repaired);
});

describe('the layout', () => {
  beforeEach(() => localStorage.clear());

  test('is kept, and one tab always stays visible', () => {
    const store = new DetailTabsStore();
    // A place below 0 counts as 0.
    store.moveTab('files', -3);
    store.toggleTab('content');
    store.toggleTab('worlds');
    store.toggleTab('screenshots');
    // Four of the five tabs are hidden by now, the console by default, so this call changes
    // nothing. The next one doesn't either, as `content` is hidden.
    store.toggleTab('files');
    store.setDefaultTab('content');

    const again = new DetailTabsStore();
    expect(again.visibleTabs).toEqual(['files']);
    expect(again.config.order[0]).toBe('files');
    expect(again.config.defaultTab).toBe('files');

    again.reset();
    expect(new DetailTabsStore().config).toEqual(DEFAULT);
  });
});

test('a tab that the keyboard moves keeps the focus', () => {
  show(DetailTabsEditor, {});
  const panel = document.getElementById('detail-tabs-editor')!;
  panel.dispatchEvent(Object.assign(new Event('toggle'), { newState: 'open' }));
  flushSync();
  const grip = findButton('Drag to reorder: Content')!;
  grip.focus();
  grip.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true }));
  expect(panel.querySelectorAll('h3 + div > div')[1]?.contains(grip)).toBe(true);
  // An element that is taken out of the page and put back loses the focus, so the right place
  // alone wouldn't prove this.
  expect(document.activeElement).toBe(grip);
});
