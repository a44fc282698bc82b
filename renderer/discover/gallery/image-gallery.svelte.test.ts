/*
 * Mounts the gallery and a share button in a document and drives them as a user would, with button
 * presses, key events on the window and image events sent by hand. State is then read back from
 * the markup: the dialog, the sources of its images and the class of an icon. Svelte applies
 * changes in batches, so events and prop changes are flushed before the markup is checked.
 */
import { flushSync } from 'svelte';
import { afterEach, expect, test, vi } from 'vitest';
import { until } from '../../../tests/until.ts';
import { press, show } from '../../base/testing/shown-components.ts';
import ImageGallery from './ImageGallery.svelte';
import ShareToolbarButton from './ShareToolbarButton.svelte';

// Fake timers would otherwise stay on for later tests, even after a failed expectation.
afterEach(() => vi.useRealTimers());

const picture = (name: string) => ({ thumbnail: `/${name}-small.png`, full: `/${name}.png` });

const viewer = () => document.querySelector('[role="dialog"]');
/**
 * Only a full-size picture with a local address counts, so a thumbnail standing in for it gives
 * undefined.
 */
const shown = () =>
  viewer()?.querySelector('img[src^="/"]:not([src*="small"])')?.getAttribute('src');

/**
 * `repeat` is what tells a held key from a new press.
 */
function key(name: string, repeat = false): void {
  window.dispatchEvent(new KeyboardEvent('keydown', { key: name, cancelable: true, repeat }));
  flushSync();
}

test('the viewer goes from the first picture to the last, and keeps its picture when others come or go', async () => {
  // The second "a" is a duplicate and is dropped, hence "1 / 3" for four entries. `$state` lets
  // later assignments to `props.gallery` reach the mounted component.
  const props = $state({ gallery: [picture('a'), picture('b'), picture('c'), picture('a')] });
  show(ImageGallery, props);
  press('1 / 3');
  key('ArrowLeft');
  expect(shown()).toBe('/c.png');
  key('ArrowRight');
  key('ArrowRight');
  expect(shown()).toBe('/b.png');

  props.gallery = [picture('new'), ...props.gallery];
  flushSync();
  expect(shown()).toBe('/b.png');
  expect(viewer()?.textContent).toContain('3 / 4');

  // The open picture "b" is gone now, so the viewer closes instead of moving to another.
  props.gallery = [picture('a')];
  flushSync();
  await until(() => expect(viewer()).toBeNull());
  press('1 / 1');
  key('ArrowRight');
  expect(shown()).toBe('/a.png');
  key('Escape');
  await until(() => expect(viewer()).toBeNull());
});

test('a held arrow key waits until each picture is shown; only then do its neighbours load', () => {
  const fromWeb = { thumbnail: '/d-small.png', full: 'https://pictures.example/d.png' };
  show(ImageGallery, { gallery: [...['a', 'b', 'c'].map(picture), fromWeb] });
  const loadedAhead = () =>
    [...viewer()!.querySelectorAll('img[hidden]')].map((image) => image.getAttribute('src'));
  press('1 / 4');
  key('ArrowRight');
  key('ArrowRight', true);
  expect(shown()).toBe('/b.png');
  expect(loadedAhead()).toEqual([]);
  viewer()!.querySelector('img')!.dispatchEvent(new Event('load'));
  flushSync();
  // The open picture is itself among the hidden images, followed by the next and the previous one.
  expect(loadedAhead()).toEqual(['/b.png', '/c.png', '/a.png']);
  key('ArrowRight', true);
  expect(shown()).toBe('/c.png');
  viewer()!.querySelector('img')!.dispatchEvent(new Event('load'));
  flushSync();
  // The next picture, "d", is left out because its full size comes from the web.
  expect(loadedAhead()).toEqual(['/c.png', '/b.png']);
});

test('a picture that failed is tried again when one comes back to it', () => {
  show(ImageGallery, { gallery: [picture('a'), picture('b')] });
  press('1 / 2');
  viewer()!.querySelector('img')!.dispatchEvent(new Event('error'));
  flushSync();
  expect(viewer()?.textContent).toContain('Failed to load image');
  press('Next image');
  press('Previous image');
  expect(shown()).toBe('/a.png');
});

test('a share button shows for a moment that its action was done, but not when it wasn’t', async () => {
  vi.useFakeTimers();
  const icon = () => document.querySelector('svg')!.getAttribute('class');
  const onAction = vi.fn().mockResolvedValueOnce(false).mockResolvedValue(true);
  const { default: Copy } = await import('@lucide/svelte/icons/copy');
  show(ShareToolbarButton, { icon: Copy, label: 'Copy', onAction });
  const act = async () => {
    press('Copy');
    await vi.advanceTimersByTimeAsync(1000);
    flushSync();
  };
  await act();
  expect(icon()).toContain('lucide-copy');
  await act();
  // This press restarts the moment: the check mark still shows 2000 ms after the press before it,
  // yet is gone 1200 ms after this one.
  await act();
  expect(icon()).toContain('lucide-check');
  await vi.advanceTimersByTimeAsync(200);
  flushSync();
  expect(icon()).toContain('lucide-copy');
});
