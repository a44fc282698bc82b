/*
 * Runs the fetching functions against two local services, whose addresses are put into the
 * endpoint table before each test. The services record the requests they get, so a test can also
 * prove that nothing was sent. Settings, endpoints and recorded requests are shared by the whole
 * file, so whatever a test changes must be put back.
 */
import { afterAll, beforeEach, expect, test } from 'vitest';
import { startMaker } from '../../../tests/services/maker.ts';
import { startOlvero } from '../../../tests/services/olvero.ts';
import { PictureService } from '../../../tests/services/pictures.ts';
import { replaceEndpoints } from '../endpoints.ts';
import { appSettings } from '../settings.ts';
import { fetchNews } from './news.ts';
import { fetchRemoteConfig } from './remote-config.ts';
import { fetchServer, fetchServers, trackAddressCopy } from './server-list.ts';

/** Nobody looks at them here. */
const pictures = new PictureService();
const maker = await startMaker(pictures);
const olvero = await startOlvero(pictures);

beforeEach(() => {
  // Needed before each test, since the last one replaces addresses with empty ones.
  replaceEndpoints({ ...maker.endpoints, ...olvero.endpoints });
  // Empties the list in place: the service goes on adding to the same array.
  maker.requests.length = 0;
  olvero.requests.length = 0;
});

afterAll(() => Promise.all([maker.stop(), olvero.stop()]));

test('hands over the documents as they are', async () => {
  expect(await fetchServers()).toMatchObject({ total_servers: 6 });
  expect(await fetchServer(2)).toMatchObject({ language: 'english' });
  expect(await fetchRemoteConfig()).toEqual({ dashboardVariant: 'full' });
});

// The string '1' is refused too: ids arrive as `unknown` and aren't converted.
test.each([0, -1, 1.5, '1'])('%j is no id of a server', async (id) => {
  await expect(fetchServer(id)).rejects.toThrow(`Invalid server id: ${id}`);
  await trackAddressCopy(id);
  // Both functions check the id before they build an address, so not even a malformed request goes
  // out.
  expect(olvero.requests).toEqual([]);
});

test('a copied address is reported, and a service out of order disturbs nobody', async () => {
  await trackAddressCopy(7);
  expect(olvero.requests[0]).toMatchObject({
    method: 'POST',
    path: '/api/servers/7/ip-copy',
    body: Buffer.from('{"source":"launcher"}'),
  });
  // The call below must resolve although the service answers with 400; a rejection would fail the
  // test.
  olvero.trouble('/api', { status: 400 });
  await trackAddressCopy(7);
  olvero.recover();
});

test('nothing is reported of a player who wants no usage data collected', async () => {
  appSettings.disableAnalytics = true;
  await trackAddressCopy(7);
  // Reset before the check, so that a failing `expect` doesn't leave the setting on for later
  // tests.
  appSettings.disableAnalytics = false;
  expect(olvero.requests).toEqual([]);
});

test('pictures of the news get whole addresses', async () => {
  const absolute = 'https://example.org/a.png';
  maker.get('/news.json', {
    entries: [{ playPageImage: { url: '/images/b.png' } }, { newsPageImage: { url: absolute } }],
  });
  // The address given is http, not https, so it is ignored and the default feed answers. The
  // relative picture is resolved against the picture service, while the absolute one stays as it
  // was.
  expect(await fetchNews('http://127.0.0.1/other.json')).toEqual({
    entries: [
      { playPageImage: { url: `${pictures.url}/images/b.png` } },
      { newsPageImage: { url: absolute } },
    ],
  });
  // A feed without a list of entries passes through unchanged.
  maker.get('/news.json', { version: 2 });
  expect(await fetchNews('not an address')).toEqual({ version: 2 });
});

test('without an address everything is as without a network', async () => {
  const names = ['DEFAULT_NEWS_API_URL', 'REMOTE_CONFIG_API_URL', 'SERVERS_API_URL'];
  replaceEndpoints(Object.fromEntries(names.map((name) => [name, ''])));
  // All three call `addressOf` inside their `try`, so its `offline` error takes the same way
  // through `toRendererError` as a failed request.
  for (const request of [fetchNews, fetchRemoteConfig, fetchServers]) {
    await expect(request()).rejects.toThrow(/^offline: /);
  }
});
