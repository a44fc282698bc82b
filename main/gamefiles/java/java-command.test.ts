/*
 * Tests how a Java command is rewritten when its folders have letters outside the system's code
 * page. A fake code page stands in for the Windows calls, so the tests run on any system.
 */
import { expect, test } from 'vitest';
import { readableCommand, type CodePage } from './java-command.ts';

/** Knows no "Ł", as Windows in Western Europe. */
const codePage: CodePage = {
  toCodePage: (text) => (text.includes('Ł') ? undefined : Buffer.from(text, 'latin1')),
  // Shortens only the two names used here; other paths come back unchanged.
  shortPath: (path) => path.replace('Łukasz Öz', 'UKASZ~1').replace('Łódź', 'DZ~1'),
};

const DATA = 'C:\\Users\\Łukasz Öz\\Tarnwick';

test('folders whose names Java can’t read are called by their short ones', () => {
  const command = {
    executable: 'java',
    args: [
      '-cp',
      `${DATA}\\a.jar;${DATA}\\b.jar`,
      '--gameDir',
      `${DATA}\\Łódź`,
      '--name',
      'Łukasz',
    ],
    env: {},
  };
  // The inner folder must be replaced before `DATA`, or "Łódź" would remain. The player's name
  // stays, since only whole folder paths are replaced.
  expect(readableCommand(command, [DATA, `${DATA}\\Łódź`, 'C:\\Müll'], codePage)).toEqual({
    executable: 'java',
    args: [
      '-cp',
      'C:\\Users\\UKASZ~1\\Tarnwick\\a.jar;C:\\Users\\UKASZ~1\\Tarnwick\\b.jar',
      '--gameDir',
      'C:\\Users\\UKASZ~1\\Tarnwick\\DZ~1',
      '--name',
      'Łukasz',
    ],
    env: {},
  });
});

test('a folder that Java can’t read is named when its drive keeps no short names', () => {
  const without = { ...codePage, shortPath: (path: string) => path };
  const run = (...args: string[]): unknown =>
    readableCommand({ executable: 'java', args, env: {} }, [DATA], without);
  // The unchanged path still contains "Ł", so no readable name is left.
  expect(() => run(`${DATA}\\a.jar`)).toThrow(DATA);
  // Once the data lies elsewhere, the old folder is no hindrance.
  expect(run('C:\\Tarnwick\\a.jar')).toBeTruthy();
});

test('a folder in which Java itself can’t start is named, though it has a short name', () => {
  // Not `DATA`: tests also run where a backslash divides no folders.
  const command = { executable: 'Łódź/javaw.exe', args: [], env: {} };
  // The list of folders is empty, so the error can only come from the check of the executable's
  // own folder.
  expect(() => readableCommand(command, [], codePage)).toThrow('"Łódź"');
});
