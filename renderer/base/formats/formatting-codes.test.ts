/*
 * Checks how a text is cut into segments at its codes, and how codes are removed.
 */
import { expect, test } from 'vitest';
import {
  formattingSegments,
  parseFormattingCodes,
  stripFormattingCodes,
} from './formatting-codes.ts';

const green = { color: '#55FF55' };

// In "§l§aX" the colour ends the bold style set before it. The unknown "§k" starts a segment but
// keeps the colour.
test.each([
  ['', []],
  ['plain', [{ codes: '', text: 'plain' }]],
  ['ends with §', [{ codes: '', text: 'ends with §' }]],
  ['§6', [{ codes: '§6', text: '', color: '#FFAA00' }]],
  ['§l§aX', [{ codes: '§l§a', text: 'X', ...green }]],
  [
    '§AA§lB§rC',
    [
      { codes: '§A', text: 'A', ...green },
      { codes: '§l', text: 'B', ...green, bold: true },
      { codes: '§r', text: 'C' },
    ],
  ],
  [
    '§aon§kand on',
    [
      { codes: '§a', text: 'on', ...green },
      { codes: '§k', text: 'and on', ...green },
    ],
  ],
])('"%s" in segments', (text, segments) => {
  expect(parseFormattingCodes(text)).toEqual(segments);
});

// The last "§" stays because the pattern for stripping doesn't match a line break.
test('segments without text are left out, and codes can be stripped', () => {
  expect(formattingSegments('§l§6Gold§r')).toMatchObject([{ text: 'Gold', color: '#FFAA00' }]);
  expect(stripFormattingCodes('§6Gold §lBold§\n')).toBe('Gold Bold§\n');
});
