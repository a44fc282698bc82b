/*
 * Checks how the text stored for an icon becomes the address of a picture, how sizes are fitted,
 * and how a failed picture recovers. Most tests call plain functions; the last one shows a
 * component and switches the fake network off and on.
 */
import { flushSync } from 'svelte';
import { expect, test } from 'vitest';
import { fakeApi } from '../testing/fake-api.ts';
import { show } from '../testing/shown-components.ts';
import { BUILTIN_INSTANCE_ICONS } from './built-in-icons.ts';
import { fitInto } from './downscale-image.ts';
import { isInlineOrCustomIcon, resolveInstanceIconUrl } from './instance-icon-url.ts';
import { remoteImageUrl } from './remote-image-url.ts';
import RemotePicture from './RemotePicture.svelte';

// A name without a picture resolves to "", so the filter would list it here.
test('every built-in instance icon has its picture', () => {
  expect(BUILTIN_INSTANCE_ICONS.filter((name) => !resolveInstanceIconUrl(name))).toEqual([]);
});

// "constructor" guards the lookup by name: a property that every object inherits must not pass for
// a picture.
test.each([
  ['', ''],
  ['data:image/png;base64,AA', 'data:image/png;base64,AA'],
  ['https://cdn.example/a.png', remoteImageUrl('https://cdn.example/a.png', { maxWidth: 256 })],
  ['quenfall-icon://icons/a/b.png', expect.stringMatching(/^https:.*\/icons\/a\/b\.png$/)],
  ['Grass', expect.stringContaining('Grass')],
  ['constructor', ''],
])('the picture of "%s"', (icon, expected) => {
  expect(resolveInstanceIconUrl(icon)).toEqual(expected);
});

test('only pictures of the user’s own count as custom', () => {
  const icons = ['', 'Grass', 'https://a.example/b.png', 'data:image/png,', 'quenfall-icon://a'];
  expect(icons.map(isInlineOrCustomIcon)).toEqual([false, false, false, true, true]);
});

// 512 by 256 is scaled by 128 / 512 = 0.25. For 1 by 1000 the width would round to 0, so it is
// raised to 1.
test.each([
  [512, 256, { width: 128, height: 64 }],
  [100, 100, { width: 100, height: 100 }],
  [1, 1000, { width: 1, height: 128 }],
])('a picture of %i by %i fits into an icon', (width, height, expected) => {
  expect(fitInto(width, height, 128)).toEqual(expected);
});

// `Array.from` gives four times undefined, one for each odd address.
test('anything but a text in place of an address gives no picture', () => {
  const odd = { url: 'https://cdn.example/a.png' } as unknown as string;
  expect([odd, 7 as unknown as string, null, ''].map((url) => remoteImageUrl(url))).toEqual(
    Array.from({ length: 4 }),
  );
});

test('a picture that could not be loaded is tried again when the machine is online again', () => {
  show(RemotePicture, { url: 'https://cdn.example/a.png' });
  const picture = () => document.querySelector('img');
  picture()!.dispatchEvent(new Event('error'));
  // Svelte updates the page later by itself; `flushSync` does it now, so that the next line sees
  // the result.
  flushSync();
  expect(picture()).toBeNull();
  fakeApi.setOnline(false);
  fakeApi.setOnline(true);
  flushSync();
  expect(picture()).not.toBeNull();
});
