/*
 * Mounts the gallery tab for the instance `redstone` against the fake api and checks its order,
 * reloads, thumbnail loading, deletion and toasts. Every test starts with `b.png` and `a.png`
 * listed. Changes come in as fired events or as a new answer followed by Refresh, and `settle`
 * must run before the page is read. Pictures count as in view until a test says otherwise through
 * `observed`.
 */
import { flushSync } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ScreenshotEntry } from '../../../bridge/records/instance-files.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { press, show } from '../../base/testing/shown-components.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import InstanceGalleryTab from './InstanceGalleryTab.svelte';

const screenshot = (name: string, modifiedAt = '2026-01-01T00:00:00.000Z'): ScreenshotEntry => ({
  name,
  size: 1,
  modifiedAt,
  url: `quenfall-screenshot://redstone/${name}`,
});

/** Moves a picture into view or out of it. At first, all are in view. */
const observed = new Map<Element, (isIntersecting: boolean) => void>();

class FakeObserver {
  readonly #report: (entries: { isIntersecting: boolean }[]) => void;

  /**
   * Keeps the component's callback, so that `observe` can report at once that the image is in view
   * and a test can report a change later.
   */
  constructor(report: (entries: { isIntersecting: boolean }[]) => void) {
    this.#report = report;
  }

  observe(image: Element): void {
    observed.set(image, (isIntersecting) => this.#report([{ isIntersecting }]));
    this.#report([{ isIntersecting: true }]);
  }

  disconnect(): void {}
}

/**
 * The order matters: the fake api's answers have to arrive before `flushSync` can bring the
 * resulting state into the page.
 */
const settle = async () => {
  await fakeApi.settled();
  flushSync();
};
const caption = () => document.querySelector('h2')!.textContent!.trim();
const addresses = () =>
  [...document.querySelectorAll('section img')].map((image) => image.getAttribute('src')!);
/**
 * Cuts the address down to the file name, so that anything after `.png` doesn't matter. It needs a
 * `src` on every image, which holds for the few pictures of the tests that call it.
 */
const shownNames = () => addresses().map((address) => /[^/]+\.png/.exec(address)![0]);
const toasts = () => toastStore.items.map(({ title }) => title);
const take = (name: string, instanceId = 'redstone') =>
  fakeApi.fire('instances:screenshot-added', { instanceId, ...screenshot(name) });

beforeEach(async () => {
  vi.stubGlobal('IntersectionObserver', FakeObserver);
  fakeApi.answer({
    instances: { listScreenshots: () => [screenshot('b.png'), screenshot('a.png')] },
  });
  show(InstanceGalleryTab, { instanceId: 'redstone' });
  await settle();
});
// The toast store is shared by the whole module, so leftover toasts would show up in the next
// test's `toasts()`.
afterEach(() => toastStore.items.forEach(({ id }) => toastStore.dismiss(id)));

test('a new screenshot of the game comes first, and once', async () => {
  take('c.png');
  // `a.png` is already listed: it has to move to the front instead of appearing twice.
  take('a.png');
  take('foreign.png', 'meadow');
  await settle();
  expect(shownNames()).toEqual(['a.png', 'c.png', 'b.png']);
  expect(caption()).toBe('3 screenshot(s)');
});

test('an edited screenshot is loaded again, and no other', async () => {
  const before = addresses();
  const edited = screenshot('a.png', '2026-01-02T00:00:00.000Z');
  fakeApi.answer({ instances: { listScreenshots: () => [screenshot('b.png'), edited] } });
  press('Refresh');
  await settle();
  // `b.png` keeps its address, while the newer `modifiedAt` of `a.png` must change that picture's
  // address.
  expect(addresses().map((address) => before.includes(address))).toEqual([true, false]);
});

test('thumbnails load a few at a time, but none that was scrolled past before its turn', async () => {
  const names = Array.from({ length: 9 }, (_, index) => `${index}.png`);
  fakeApi.answer({ instances: { listScreenshots: () => names.map((name) => screenshot(name)) } });
  press('Refresh');
  await settle();
  const images = [...document.querySelectorAll<HTMLImageElement>('section img')];
  const loaded = () => names.filter((_, index) => images[index]!.src);
  expect(loaded()).toEqual(['0.png', '1.png', '2.png', '3.png']);
  // Pictures 4 to 6 leave the view while they still wait for their turn.
  for (const image of images.slice(4, 7)) observed.get(image)!(false);
  images[0]!.dispatchEvent(new Event('load'));
  // A failed picture frees its place just as a loaded one does, so two places go to 7 and 8.
  images[1]!.dispatchEvent(new Event('error'));
  expect(loaded()).toEqual(['0.png', '1.png', '2.png', '3.png', '7.png', '8.png']);
  observed.get(images[4]!)!(true);
  // Picture 4 is in view again and gets the next place that becomes free.
  images[2]!.dispatchEvent(new Event('load'));
  expect(loaded()).toContain('4.png');
});

test('the menu keeps its screenshot while others arrive', async () => {
  // Fakes only the timeout functions, and only until the menu is open; `settle` then runs with
  // real timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const [first] = document.querySelectorAll('section li button');
  first!.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, clientX: 5 }));
  flushSync();
  vi.advanceTimersByTime(100);
  vi.useRealTimers();
  // `c.png` takes the first position, so a menu that remembered a position instead of a picture
  // would now delete the wrong one.
  take('c.png');
  await settle();
  press('Delete');
  const dialog = document.querySelector('[role=dialog]')!;
  expect(dialog.textContent).toContain('delete b.png?');
  [...dialog.querySelectorAll('button')].at(-1)!.click();
  await settle();
  expect(fakeApi.calls('instances.deleteFile')).toEqual([['redstone', 'screenshots/b.png']]);
  expect(shownNames()).toEqual(['c.png', 'a.png']);
  expect(toasts()).toEqual(['Screenshot deleted']);
});

test('whoever closes the save dialog is told nothing; a failure is told', async () => {
  document.querySelector<HTMLElement>('section li button')!.click();
  flushSync();
  fakeApi.answer({
    instances: {
      // Both answers are unsuccessful, but only the one without `canceled` may lead to a toast.
      saveScreenshotAs: () => ({ success: false, canceled: true }),
      copyScreenshot: () => ({ success: false, error: 'read_failed' }),
    },
  });
  press('Save a copy');
  await settle();
  expect(toasts()).toEqual([]);
  press('Copy image');
  await settle();
  expect(toasts()).toEqual(['Could not copy the screenshot']);
});
