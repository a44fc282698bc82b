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
  [
    'the name of the computer',
    'Hostname: wks-0815\nOS: Linux',
    'Hostname: <REDACTED_HOST>\nOS: Linux',
  ],
])('takes out %s', (_name, text, expected) => {
  expect(redactSensitive(text, [account], machine)).toBe(expected);
});

it.each([
  [
    `-Dhttp.proxyPassword=a'b "-Dx.PASSWORD=a b" -Dpassword="a b" "-Dpassword=" -Xmx2G`,
    '-Dhttp.proxyPassword=? "-Dx.PASSWORD=?" -Dpassword=? "-Dpassword=?" -Xmx2G',
  ],
  ['--proxyUser me --proxyPass secret --width 1', '--proxyUser me --proxyPass ? --width 1'],
  ['http://me:secret@proxy:80/b', 'http://?@proxy:80/b'],
  ['http://proxy:80/a@b "http://proxy:80", "a@b"', 'http://proxy:80/a@b "http://proxy:80", "a@b"'],
])('takes out passwords that nobody has told the launcher: %s', (text, expected) => {
  expect(redactSensitive(text, [], {})).toBe(expected.replaceAll('?', '<REDACTED_TOKEN>'));
});

it.each([
  ['java.lang.RuntimeException: sentiment, Timé', 'java.lang.RuntimeException: sentiment, Timé'],
  ['C:\\Users\\TIM\\mods /home/tim/mods', 'C:\\Users\\?\\mods /home/?/mods'],
  ['C%3A%5CUsers%5CTim%5Cmods', 'C%3A%5CUsers%5C?%5Cmods'],
  ['Tim加入了游戏 §eTim§r_tim2', '?加入了游戏 §e?§r_?2'],
  // The game writes a message of several lines in one.
  ['[CHAT] Welcome!\\nTim joined', '[CHAT] Welcome!\\n? joined'],
  ['Tims-MacBook-Pro.local, TIMS-PC, times-two', '?s-MacBook-Pro.local, ?S-PC, times-two'],
  ['{"text":"\\u003cTim\\u003e\\tTim"}', '{"text":"\\u003c?\\u003e\\t?"}'],
])('leaves a short name within a word: %s', (text, expected) => {
  const asShown = expected.replaceAll('?', '<REDACTED_OS_USER>');
  expect(redactSensitive(text, [], { userName: 'Tim' })).toBe(asShown);
  const player = { username: 'Tim', tokens: [] };
  expect(redactSensitive(text, [player], {})).toBe(expected.replaceAll('?', '<REDACTED_USERNAME>'));
});

it('takes out a long name, or one in other than Latin letters, even within a word', () => {
  expect(redactSensitive('aTimothyb', [], { userName: 'Timothy' })).toBe('a<REDACTED_OS_USER>b');
  expect(redactSensitive('aИванb', [], { userName: 'Иван' })).toBe('a<REDACTED_OS_USER>b');
});

it('leaves names of two letters, and its own replacements', () => {
  const al = { username: 'Al', tokens: [] };
  expect(redactSensitive('Al is always there', [al], {})).toBe('Al is always there');
  const token = { username: 'Token', tokens: ['secret'] };
  expect(redactSensitive('secret token', [token], { userName: 'user' })).toBe(
    '<REDACTED_TOKEN> <REDACTED_USERNAME>',
  );
  expect(redactSensitive('Ale of marie', [], machine)).toBe('Ale of <REDACTED_OS_USER>');
});

it('is quick with a long line that looks like many options', () => {
  const start = performance.now();
  redactSensitive('-D'.repeat(130_000), [], {});
  expect(performance.now() - start).toBeLessThan(5000);
});

it.each([
  [
    'C:\\Users\\Ann Lee',
    'Ann Lee',
    'file:/C:/Users/Ann%20Lee/a.jar',
    'file:/C:/Users/<REDACTED_OS_USER>/a.jar',
  ],
  [
    '/home/jörg',
    'jörg',
    'file:/home/j%C3%B6rg/a file:/home/jörg/a',
    'file:/home/<REDACTED_OS_USER>/a file:/home/<REDACTED_OS_USER>/a',
  ],
  [
    'D:\\Eigene Spiele',
    'ann',
    'file:/D:/Eigene%20Spiele/a "D:\\\\Eigene Spiele"',
    'file:/<REDACTED_HOME>/a "<REDACTED_HOME>"',
  ],
])('takes %s out of addresses too', (homeFolder, userName, text, expected) => {
  expect(redactSensitive(text, [], { homeFolder, userName })).toBe(expected);
});

it('takes out the names of all accounts, the longer ones first', () => {
  const players = ['Daniel', 'Daniela', 'Danielas_friend'].map((username) => ({ username }));
  expect(redactSensitive('daniel Daniela danielas_friend', players, { userName: 'daniela' })).toBe(
    '<REDACTED_USERNAME> <REDACTED_OS_USER> <REDACTED_USERNAME>',
  );
});
