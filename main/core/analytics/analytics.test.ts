import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { StandIn } from '../../../tests/services/server.ts';
import { until } from '../../../tests/until.ts';
import { replaceEndpoints } from '../endpoints.ts';
import { AnalyticsClient, type AnalyticsOptions } from './analytics-client.ts';
import { sanitizeAnalyticsParams } from './analytics-params.ts';

let collector: StandIn;
let clock: ManualClock;
let settings: { analyticsConsentChosen: boolean; disableAnalytics: boolean };

beforeAll(async () => {
  collector = await new StandIn('collector').start();
  collector.on('POST', '/mp/collect', () => ({ status: 204 }));
  replaceEndpoints({ ANALYTICS_ENDPOINT: `${collector.url}/mp/collect` });
});

beforeEach(() => {
  // The tests share one server, so the requests of earlier tests are dropped.
  collector.requests.length = 0;
  clock = new ManualClock();
  settings = { analyticsConsentChosen: true, disableAnalytics: false };
});

afterAll(() => collector.stop());

function startClient(more: Partial<AnalyticsOptions> = {}): AnalyticsClient {
  // The "&" shows that the secret is encoded in the query: otherwise it would be cut off there.
  const ids = { measurementId: 'G-1', apiSecret: 'secret&' };
  const client = new AnalyticsClient({ ...ids, settings, clock, ...more });
  client.start('client-id', { platform: 'linux' });
  return client;
}

function sentBatches() {
  return collector.requests.map(
    ({ body }) =>
      JSON.parse(body.toString()) as {
        client_id: string;
        events: { name: string; params: object }[];
      },
  );
}

test('a full batch goes at once, the rest after five seconds', async () => {
  const client = startClient();
  for (let i = 0; i < 30; i++) client.track('screen_view', { screen: i });
  await until(() => expect(sentBatches()).toHaveLength(1));
  expect(Object.fromEntries(collector.requests[0]!.query)).toEqual({
    measurement_id: 'G-1',
    api_secret: 'secret&',
  });
  // The 25th event sent the first batch and ended the timer that the first event had started. The
  // 26th started a new one, which now sends the last five.
  clock.advance(5000);
  await until(() => expect(sentBatches()).toHaveLength(2));
  const [first, second] = sentBatches();
  expect(first).toMatchObject({ client_id: 'client-id' });
  expect(first!.events).toHaveLength(25);
  expect(second!.events).toHaveLength(5);
  expect(first!.events[0]).toEqual({
    name: 'screen_view',
    params: {
      platform: 'linux',
      session_id: String(Date.UTC(2026, 0, 1)),
      engagement_time_msec: 100,
      screen: 0,
    },
  });
});

test('tells every minute that the program runs', async () => {
  startClient();
  // The event is queued after 60 seconds, and its batch goes out 5 seconds later.
  clock.advance(65_000);
  await expect
    .poll(sentBatches)
    .toMatchObject([
      { events: [{ name: 'session_active', params: { engagement_time_msec: 60_000 } }] },
    ]);
});

test.each<[string, () => AnalyticsClient]>([
  [
    'before the player has chosen',
    () => ((settings.analyticsConsentChosen = false), startClient()),
  ],
  ['when it is switched off', () => ((settings.disableAnalytics = true), startClient())],
  ['without the identifiers', () => startClient({ apiSecret: '' })],
])('gathers nothing %s', (_name, start) => {
  start().track('login');
  // An event that is gathered starts a wait of five seconds. Other waits are left out, as the
  // minute timer runs even without consent.
  expect(clock.waits.filter((wait) => wait === 5000)).toEqual([]);
});

test('switching analytics off drops the events that wait', async () => {
  const client = startClient();
  client.track('login');
  client.setOptOut(true);
  clock.advance(5000);
  await client.flush();
  expect(collector.requests).toEqual([]);
});

test('pages can hand over only short, plain parameters', () => {
  const many = Object.fromEntries(Array.from({ length: 30 }, (_, i) => [`p${i}`, i]));
  // Unusable entries are dropped before the counting, so p0 to p24 fill the 25 places and "late"
  // falls out.
  expect(sanitizeAnalyticsParams({ '1st': 1, nested: {}, ...many, late: 1 })).toEqual(
    Object.fromEntries(Object.entries(many).slice(0, 25)),
  );
  // The name made of "a" and 40 times "b" is one character too long.
  expect(
    sanitizeAnalyticsParams({
      text: 'x'.repeat(150),
      [`a${'b'.repeat(40)}`]: 1,
      nan: Number.NaN,
      endless: Infinity,
      yes: true,
    }),
  ).toEqual({ text: 'x'.repeat(100), yes: true });
  expect(sanitizeAnalyticsParams('text')).toEqual({});
});
