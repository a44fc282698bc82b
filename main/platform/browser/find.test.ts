import { expect, test } from 'vitest';
import { browserCandidates } from './find.ts';

test('looks in the folders of the path, and in no relative one', () => {
  const found = browserCandidates('linux', { PATH: '/usr/bin:.:/opt/bin' });
  expect(found.slice(0, 3)).toEqual([
    '/usr/bin/chromium',
    '/opt/bin/chromium',
    '/usr/bin/google-chrome-stable',
  ]);
});

test('knows where browsers lie on Windows and macOS', () => {
  const env = { ProgramFiles: 'C:\\Program Files', 'ProgramFiles(x86)': 'C:\\Program Files (x86)' };
  expect(browserCandidates('win32', env)).toContain(
    'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
  );
  expect(browserCandidates('darwin', { HOME: '/Users/a' })).toContain(
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  );
});
