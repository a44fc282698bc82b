import { expect, it } from 'vitest';
import { redactSensitive, type RedactionAccount } from './redaction.ts';

const machine = { userName: 'Marie', homeFolder: '/home/games' };
const uuid = '0123456789abcdef0123456789abcdef';
const account: RedactionAccount = {
  username: 'Ale',
  uuid,
  tokens: ['eyJ.ale.first+/=', 'M.C5_marie*!'],
};

it.each<[string, string, string]>([
  ['the name of the player', 'ALE joined, alert', '<REDACTED_USERNAME> joined, alert'],
  ['the user of the system', 'C:\\Users\\marie\\x', 'C:\\Users\\<REDACTED_OS_USER>\\x'],
  ['the home folder', '/home/games/mods', '<REDACTED_HOME>/mods'],
  ['the id without dashes', `id ${uuid.toUpperCase()}`, 'id <REDACTED_UUID>'],
  ['the id with dashes', 'id 01234567-89ab-cdef-0123-456789abcdef.', 'id <REDACTED_UUID>.'],
  ['the session', '(session id is token:a:b) end', '(Session ID is <REDACTED_TOKEN>) end'],
  // A name inside a token must not save the rest of it.
  ['tokens before names', 'eyJ.ale.first+/= M.C5_marie*!', '<REDACTED_TOKEN> <REDACTED_TOKEN>'],
  [
    'a token that is no longer held',
    '--accessToken old.ale.x --uuid',
    '--accessToken <REDACTED_TOKEN> --uuid',
  ],
  ['a token in a list', '[--accessToken, old, --x]', '[--accessToken, <REDACTED_TOKEN>, --x]'],
  ['a token in quotes', '"--accessToken" "old"', '"--accessToken" "<REDACTED_TOKEN>"'],
])('takes out %s', (_name, text, expected) => {
  expect(redactSensitive(text, account, machine)).toBe(expected);
});

it.each([
  ['java.lang.RuntimeException: sentiment, Timé', 'java.lang.RuntimeException: sentiment, Timé'],
  ['C:\\Users\\TIM\\mods /home/tim/mods', 'C:\\Users\\?\\mods /home/?/mods'],
  ['C%3A%5CUsers%5CTim%5Cmods', 'C%3A%5CUsers%5C?%5Cmods'],
  ['Tim加入了游戏 §eTim§r_tim2', '?加入了游戏 §e?§r_?2'],
  // The game writes a message of several lines in one.
  ['[CHAT] Welcome!\\nTim joined', '[CHAT] Welcome!\\n? joined'],
  ['{"text":"\\u003cTim\\u003e\\tTim"}', '{"text":"\\u003c?\\u003e\\t?"}'],
])('leaves a short name within a word: %s', (text, expected) => {
  const asShown = expected.replaceAll('?', '<REDACTED_OS_USER>');
  expect(redactSensitive(text, undefined, { userName: 'Tim' })).toBe(asShown);
  const player = { username: 'Tim', tokens: [] };
  expect(redactSensitive(text, player, {})).toBe(expected.replaceAll('?', '<REDACTED_USERNAME>'));
});

it('takes other names out wherever they are', () => {
  expect(redactSensitive('aTimothyb', undefined, { userName: 'Timothy' })).toBe(
    'a<REDACTED_OS_USER>b',
  );
  expect(redactSensitive('aИванb', undefined, { userName: 'Иван' })).toBe('a<REDACTED_OS_USER>b');
});

it('leaves short names, and what it put in itself', () => {
  const al = { username: 'Al', tokens: [] };
  expect(redactSensitive('Al is always there', al, {})).toBe('Al is always there');
  const token = { username: 'Token', tokens: ['secret'] };
  expect(redactSensitive('secret token', token, { userName: 'user' })).toBe(
    '<REDACTED_TOKEN> <REDACTED_USERNAME>',
  );
  expect(redactSensitive('Ale of marie', undefined, machine)).toBe('Ale of <REDACTED_OS_USER>');
});
