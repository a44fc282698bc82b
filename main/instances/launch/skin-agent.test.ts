/*
 * Tests SkinAgent with real files in a new temporary folder and one local server that plays the
 * mirrors, their configurations and the download. The same folder stands for that of the other
 * launcher, so a test offers a copy by writing it there. Counting the server's requests shows
 * whether the network was used.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { hashOf } from '../../../tests/services/archives.ts';
import { StandIn } from '../../../tests/services/server.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { SkinAgent } from './skin-agent.ts';

const CONTENT = 'the agent';

let mirror: StandIn;
let folder: string;
beforeAll(async () => void (mirror = await new StandIn('mirror').start()));
afterAll(() => mirror.stop());
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'skin-agent-'));
  // Nothing is served under "/gone", so each search has to go on to the second mirror.
  replaceEndpoints({
    SKIN_AGENT_MIRROR_URL: `${mirror.url}/gone/servers.json`,
    SKIN_AGENT_SECOND_MIRROR_URL: `${mirror.url}/second/servers.json`,
  });
  // The search passes over "a", which doesn't name the file, and "b", which isn't a .json address,
  // and finds it through "c".
  const servers = { a: `${mirror.url}/other.json`, b: 'text', c: `${mirror.url}/files.json` };
  mirror.get('/second/servers.json', JSON.stringify({ servers }));
  mirror.get('/other.json', JSON.stringify({ files: {} }));
  // The hash is in upper case to show that case doesn't matter. Without a host or path, the
  // download falls back to "/second/launcher.jar".
  const raw = { sha1: hashOf(CONTENT).toUpperCase() };
  mirror.get(
    '/files.json',
    JSON.stringify({ files: { 'tarnwick-fx.jar': { downloads: { raw } } } }),
  );
  mirror.get('/second/launcher.jar', CONTENT);
  mirror.requests.length = 0;
});
afterEach(() => {
  replaceEndpoints({ SKIN_AGENT_MIRROR_URL: '', SKIN_AGENT_SECOND_MIRROR_URL: '' });
  rmSync(folder, { recursive: true });
});

const jar = () => path.join(folder, 'agent', 'fx.jar');
const open = () => new SkinAgent({ jar: jar(), otherDir: folder });
const downloads = () => mirror.requests.filter(({ path }) => path.endsWith('.jar')).length;

test('the agent is fetched once, and anew when it is damaged', async () => {
  const agent = open();
  await Promise.all([agent.ensure(), agent.ensure()]);
  expect(readFileSync(jar(), 'utf8')).toBe(CONTENT);
  const asked = mirror.requests.length;
  expect(downloads()).toBe(1);
  // A new object remembers nothing, so the stored hash alone must spare it all requests.
  await open().ensure();
  expect(mirror.requests).toHaveLength(asked);

  // The length stays the same, so only the hash can reveal the damage.
  writeFileSync(jar(), 'the agens');
  await open().ensure();
  expect(readFileSync(jar(), 'utf8')).toBe(CONTENT);
});

test('a copy of an earlier launcher is taken over, if it is the same', async () => {
  writeFileSync(path.join(folder, 'tarnwick-fx.jar'), CONTENT);
  await open().ensure();
  expect([downloads(), readFileSync(jar(), 'utf8')]).toEqual([0, CONTENT]);
  rmSync(jar());
  writeFileSync(path.join(folder, 'tarnwick-fx.jar'), 'older');
  await open().ensure();
  expect([downloads(), readFileSync(jar(), 'utf8')]).toEqual([1, CONTENT]);
});

test('a downloaded agent with the wrong hash is not kept', async () => {
  mirror.get('/second/launcher.jar', 'something else');
  await open().ensure();
  // Neither the temporary file nor a stored hash may be left behind.
  expect(readdirSync(path.dirname(jar()))).toEqual([]);
  replaceEndpoints({ SKIN_AGENT_SECOND_MIRROR_URL: '' });
  await open().ensure();
  expect(existsSync(jar())).toBe(false);
});
