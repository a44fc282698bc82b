import { expect, test } from 'vitest';
import { argumentsForOwnBrowser } from './host.ts';

test.each([
  ['https://example.org/a', false, ['https://example.org/a']],
  ['https://tarnwick.localhost/main.html', true, undefined],
  ['chrome://newtab/', true, []],
  ['edge://new-tab-page/', true, []],
  ['chrome://newtab/', false, undefined],
  ['chrome://settings/', true, undefined],
])('when %s opens (macOS: %s), the player’s own browser gets %j', (address, isMacOS, args) => {
  expect(argumentsForOwnBrowser(address, { isMacOS })).toEqual(args);
});
