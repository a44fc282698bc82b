/*
 * Checks how the page server answers requests: which files and custom schemes it serves, to which
 * kinds of request, with what headers, and what it logs. All tests share one server over a
 * temporary folder, set up once before them. They call `answer` directly, so no network is
 * involved.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { logged } from '../../tests/logged.ts';
import { VIDEO_PLAYERS } from '../../bridge/public-hosts.ts';
import { PageServer, type PageRequest } from './page-server.ts';

let folder: string;
let server: PageServer;
/**
 * Addresses that reached the scheme's handler, in order; shared by all tests, so a test looks at
 * the last one.
 */
const asked: string[] = [];

beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'pages-'));
  mkdirSync(path.join(folder, 'pages/assets'), { recursive: true });
  // Lies next to the served folder, not in it, so that an address climbing out with ".." would
  // have something to find.
  writeFileSync(path.join(folder, 'secret.html'), 'secret');
  writeFileSync(path.join(folder, 'pages/main.html'), 'main');
  writeFileSync(path.join(folder, 'pages/console.html'), 'console');
  writeFileSync(path.join(folder, 'pages/assets/a b.js'), 'script');
  server = new PageServer({ pagesDir: path.join(folder, 'pages') });
  server.handleScheme('quenfall-icon', async (address) => {
    asked.push(address);
    if (address.endsWith('broken')) throw new Error('No disk');
    return { status: 200, body: 'icon' };
  });
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Sends a plain GET unless `request` overrides a part of it. "Other" stands for a request that is
 * neither a page, a script nor a picture.
 */
function ask(address: string, request: Partial<PageRequest> = {}) {
  const url = `https://tarnwick.localhost${address}`;
  return server.answer({ method: 'GET', resourceType: 'Other', url, ...request });
}

test('pages are sent with a content security policy, scripts with their content type', async () => {
  const page = await ask('/main.html?instanceId=1', { resourceType: 'Document' });
  expect(page.headers).toMatchObject({
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': expect.stringContaining("script-src 'self';"),
  });
  // The file's name has a blank, so this also shows that the path is decoded before the file is
  // looked up.
  const script = await ask('/assets/a%20b.js', { resourceType: 'Script' });
  expect(script.headers!['content-type']).toMatch('text/javascript');
  expect(String(script.body)).toBe('script');
});

test('only the main page may load from the web, and ask for nothing there but videos', async () => {
  const sourcesIn = async (name: string) => {
    const { headers } = await ask(name, { resourceType: 'Document' });
    const policy = headers!['content-security-policy']!;
    // Turns the policy into an object from directive to sources: "img-src 'self' https:" becomes
    // the key "img-src" with the list "'self'", "https:".
    return Object.fromEntries(
      policy.split(';').map((directive) => {
        const [kind, ...sources] = directive.trim().split(/\s+/);
        return [kind, sources];
      }),
    );
  };
  const main = await sourcesIn('/main.html');
  expect(main['img-src']).toContain('https:');
  expect(main['connect-src']).toEqual(["'self'", ...VIDEO_PLAYERS]);
  expect(main['frame-src']).toEqual(VIDEO_PLAYERS);
  // Searching the whole policy as text covers every directive at once, including ones the test
  // doesn't name.
  expect(JSON.stringify(await sourcesIn('/console.html'))).not.toContain('https:');
});

// The refused paths try to leave the folder in encoded form: "%2e" is a dot, "%5c" a backslash and
// "%2F" a slash, while "%zz" can't be decoded at all. The status tells the cases apart: 403 for a
// refused address or use, 404 for a missing file or a scheme without a handler, 405 for the
// method, and 500 for a handler that threw.
test.each<[string, number, Partial<PageRequest>?]>([
  ['/none.js', 404],
  ['/', 403],
  ['/%2e%2e%2fsecret.html', 403],
  ['/..%5csecret.html', 403],
  ['/%2Fetc/passwd', 403],
  ['/%zz', 403],
  ['/main.html', 405, { method: 'POST' }],
  // Only pages fill a window.
  ['/assets/a%20b.js', 403, { resourceType: 'Document' }],
  // Pictures from outside are no scripts and no pages.
  ['/@scheme/quenfall-icon/icons/a', 403, { resourceType: 'Document' }],
  ['/@scheme/quenfall-icon/icons/a', 403, { resourceType: 'Script' }],
  ['/@scheme/quenfall-icon/icons/a', 200, { resourceType: 'Image' }],
  ['/@scheme/quenfall-icon/icons/broken', 500, { resourceType: 'Image' }],
  ['/@scheme/quenfall-screenshot/2048/a.png', 404, { resourceType: 'Image' }],
])('%s is answered %i', async (address, status, request) => {
  expect((await ask(address, request)).status).toBe(status);
});

test('the log names a missing script, but no missing picture', async () => {
  // Both files are missing; only the resource type and the name differ.
  await ask('/gone.js', { resourceType: 'Script' });
  await ask('/gone.png', { resourceType: 'Image' });
  expect(logged()).toContain('gone.js');
  expect(logged()).not.toContain('gone.png');
});

test('a custom scheme gets its address as it was written', async () => {
  await ask('/@scheme/quenfall-icon/2048/A%20b?x=1', { resourceType: 'Fetch' });
  expect(asked.at(-1)).toBe('quenfall-icon://2048/A%20b?x=1');
});

test('a request for another origin is refused', async () => {
  // This host begins with the server's own, so comparing only the start of the address would let
  // it through.
  const url = 'https://tarnwick.localhost.example.com/main.html';
  expect((await server.answer({ method: 'GET', resourceType: 'Document', url })).status).toBe(403);
});
