import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PasteService } from '../../../tests/services/paste.ts';
import type { Trouble } from '../../../tests/services/server.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { shareLogText, truncateLogForSharing } from './share-log.ts';

const MARK = '[tarnwick: log truncated]\n';
const MAX_BYTES = 10_485_760;

let service: PasteService;
beforeEach(async () => {
  service = await new PasteService().start();
  replaceEndpoints(service.endpoints);
});
afterEach(() => service.stop());

it('shares a text with the links and what the service found', async () => {
  const text = 'a=b&c=d %20 ü\njava.lang.OutOfMemoryError: Java heap space';
  const result = await shareLogText(text, 'test');
  expect(result).not.toHaveProperty('token');
  expect(result).toMatchObject({
    success: true,
    id: 'log1',
    url: `${service.url}/log1`,
    raw: `${service.url}/1/raw/log1`,
    insights: { analysis: { problems: [{ counter: 1 }] } },
  });
  expect(service.pastes.get('log1')).toBe(text);
  expect(service.requests[0]?.headers['user-agent']).toMatch(/^Tarnwick\//);

  service.trouble('/1/insights', { status: 500 });
  const plain = await shareLogText(text, 'test');
  expect(plain).toMatchObject({ success: true, id: 'log2' });
  expect(plain).not.toHaveProperty('insights');
});

it.each<[Trouble, string]>([
  [{ status: 429 }, 'rate_limited'],
  [{ status: 413 }, 'too_large'],
  [{ status: 500 }, 'unknown'],
  [{ body: { success: false, error: 'too_large' } }, 'too_large'],
  [{ body: { success: true, id: 'x' } }, 'unknown'],
  [{ body: '<html>Sign in to the network</html>' }, 'offline'],
  [{ cutAfterBytes: 0 }, 'offline'],
])('tells why it could not share: %j', async (trouble, error) => {
  service.trouble('/1/log', trouble);
  expect(await shareLogText('text', 'test')).toEqual({ success: false, error });
});

it('fails for an empty text, and without a network', async () => {
  expect(await shareLogText('', 'test')).toEqual({ success: false, error: 'unknown' });
  expect(service.requests).toEqual([]);
  await service.stop();
  expect(await shareLogText('text', 'test')).toEqual({ success: false, error: 'offline' });
});

it('gives a long text more time on a slow line', async () => {
  // Only the short limits pass a hundred times as fast: a busy machine is slow as well.
  const { timeout } = AbortSignal;
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) =>
    timeout.call(AbortSignal, ms < 60_000 ? Math.round(ms / 100) : ms),
  );
  service.trouble('/1/log', { delayMs: 400 });
  expect(await shareLogText('text', 'test')).toEqual({ success: false, error: 'offline' });
  expect(await shareLogText('x'.repeat(5_000_000), 'test')).toMatchObject({ success: true });
  vi.restoreAllMocks();
});

const numbered = (count: number) => Array.from({ length: count }, (_, i) => `line ${i}`);

it('keeps the end of a text that is too long', () => {
  const fits = numbered(25_000).join('\n').padStart(MAX_BYTES, 'x');
  expect(truncateLogForSharing(fits) === fits).toBe(true);
  const cutLines = truncateLogForSharing(numbered(30_000).join('\n')).split('\n');
  expect(cutLines).toHaveLength(25_000);
  expect(`${cutLines[0]}\n`).toBe(MARK);
  expect(cutLines[1]).toBe('line 5001');
  // Compared by hand: a failure would print it all.
  const cut = truncateLogForSharing(`${fits}x`);
  expect([cut.length, cut.startsWith(MARK)]).toEqual([MAX_BYTES, true]);
  expect(cut.slice(-12)).toBe('\nline 24999x');
});

it('never cuts a character apart', () => {
  // One byte over, with three bytes to a character.
  const cut = truncateLogForSharing('€'.repeat(MAX_BYTES / 3 + 1));
  expect(cut.slice(0, MARK.length + 1)).toBe(`${MARK}€`);
  const left = MAX_BYTES - Buffer.byteLength(cut);
  expect(left).toBeGreaterThanOrEqual(0);
  expect(left).toBeLessThan(3);
});
