import { expect, test } from 'vitest';
import { decodeAnswer } from './powershell.ts';

test.each([
  ['', []],
  [Buffer.from('D:\\Spiele & Öl 100%\\a.zip').toString('base64'), ['D:\\Spiele & Öl 100%\\a.zip']],
  [`${Buffer.from('C:\\a\nC:\\b').toString('base64')}\r\n`, ['C:\\a', 'C:\\b']],
])('the output "%s" names %j', (output, lines) => {
  expect(decodeAnswer(output)).toEqual(lines);
});
