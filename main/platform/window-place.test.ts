/*
 * Tests how `WindowPlace` keeps track of minimising, against a fake page. The page answers each
 * request with one shared `bounds` object and merges changes into it, so the tests read or set the
 * window's state there. Both take the page first, since changes are sent only once the window's ID
 * is known.
 */
import { expect, test, vi } from 'vitest';
import type { Page } from './browser/page.ts';
import { WindowPlace } from './window-place.ts';

const WINDOW = { page: 'main.html', backgroundColor: '#18181b', minWidth: 100, minHeight: 100 };
const SIZE = { width: 800, height: 600 };

function openPlace(): {
  place: WindowPlace;
  page: Page;
  bounds: { windowState: string };
  changes: string[];
} {
  const bounds = { left: 0, top: 0, ...SIZE, windowState: 'normal' };
  const page = {
    send: async () => ({ windowId: 1, bounds }),
    tell: (_method: string, change: { bounds: object }) => Object.assign(bounds, change.bounds),
  };
  const changes: string[] = [];
  const place = new WindowPlace({
    window: { ...WINDOW, ...SIZE },
    workArea: () => undefined,
    isWayland: false,
    onChange: (what) => changes.push(what),
  });
  return { place, page: page as unknown as Page, bounds, changes };
}

test.each<[string, (place: WindowPlace) => void, (place: WindowPlace) => void, string]>([
  ['restored', (place) => place.minimize(), (place) => place.restore(), 'normal'],
  ['minimised', () => undefined, (place) => place.minimize(), 'minimized'],
])('a window that is %s while it opens stays so', async (_how, before, meanwhile, state) => {
  const { place, page, bounds } = openPlace();
  before(place);
  const taken = place.take(page);
  // Runs while `take` still waits for the window's ID: only the flag changes now, and `take` acts
  // on it afterwards.
  meanwhile(place);
  await taken;
  expect([bounds.windowState, place.isMinimized]).toEqual([state, state === 'minimized']);
});

test('a window that comes back to the same place from being minimised says so', async () => {
  const { place, page, bounds, changes } = openPlace();
  await place.take(page);
  // Drops the "moved" from `take`: the place had no position before, and now has 0, 0.
  changes.length = 0;
  for (const state of ['minimized', 'normal']) {
    bounds.windowState = state;
    place.update();
    await vi.waitFor(() => expect(place.isMinimized).toBe(state === 'minimized'));
  }
  // Minimising reports nothing, and the bounds stay 800 by 600, so this one report comes from the
  // return alone.
  expect(changes).toEqual(['resized']);
});
