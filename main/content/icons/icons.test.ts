import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { until } from '../../../tests/until.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { StandIn } from '../../../tests/services/server.ts';
import { planImageResize } from './downscale-image.ts';
import { IconStore } from './icon-store.ts';
import { readImageDimensions, sniffImageMimeType, toDataUrl } from './image-format.ts';
import { answerImageRequest } from './image-scheme.ts';
import { parseRemoteImageUrl, RemoteImages } from './remote-images.ts';

let folder: string;
beforeEach(() => void (folder = mkdtempSync(path.join(tmpdir(), 'icons-'))));
afterEach(() => rmSync(folder, { recursive: true }));

const dataUrl = (text: string, type = 'image/png;base64'): string =>
  `data:${type},${Buffer.from(text).toString('base64')}`;

describe('the icon store', () => {
  let store: IconStore;
  beforeEach(() => void (store = new IconStore(folder)));

  it('keeps one file for each instance, and gives a copy its own', async () => {
    const first = store.externalizeIcon('one', dataUrl('old'));
    expect(first).toMatch(/^quenfall-icon:\/\/icons\/one\/[0-9a-f]{40}\.png$/);
    const second = store.externalizeIcon('one', dataUrl('new', 'image/jpeg; charset=x; base64'));
    expect(store.externalizeIcon('one', second)).toBe(second);
    expect(readdirSync(path.join(folder, 'one'))).toHaveLength(1);
    expect(await store.readStoredIcon(second)).toEqual({
      bytes: Buffer.from('new'),
      mimeType: 'image/jpeg',
    });

    const copy = store.externalizeIcon('two', second);
    store.removeStoredIcons('one');
    expect(copy).toContain('/two/');
    expect((await store.readStoredIcon(copy))?.bytes.toString()).toBe('new');
    expect(await store.readStoredIcon(second)).toBeNull();
    expect(store.externalizeIcon('three', second)).toBe(second);
  });

  it.each([
    ['one', 'Grass'],
    ['one', 'https://example.com/a.png'],
    ['one', dataUrl('x', 'image/tiff;base64')],
    ['one', 'data:image/png,x'],
    ['one', 'data:image/png;base64'],
    ['..', dataUrl('x')],
    ['a/b', dataUrl('x')],
  ])('leaves the icon of %s as it is: %s', (id, icon) => {
    expect(store.externalizeIcon(id, icon)).toBe(icon);
    expect(readdirSync(folder)).toEqual([]);
  });

  it('keeps an icon inline when the disk refuses it', () => {
    writeFileSync(path.join(folder, 'one'), 'a file where the folder should be');
    expect(store.externalizeIcon('one', dataUrl('x'))).toBe(dataUrl('x'));
  });

  it('removes nothing for an invalid instance id', () => {
    mkdirSync(path.join(folder, 'one'));
    store.removeStoredIcons('..');
    store.removeStoredIcons('');
    expect(readdirSync(folder)).toEqual(['one']);
  });
});

describe('the addresses of pictures', () => {
  const name = `${'a'.repeat(40)}.png`;
  it.each([
    ['quenfall-icon://icons/abc/x.png', 403],
    [`quenfall-icon://icons/../${name}`, 403],
    [`quenfall-icon://icons/%2e%2e/${name}`, 403],
    [`quenfall-icon://icons/a%2fb/${name}`, 403],
    [`quenfall-icon://icons/%/${name}`, 403],
    [`quenfall-icon://icons/abc/${name}/more`, 403],
    [`quenfall-icon://icons/abc/${name}`, 404],
    ['quenfall-icon://remote/?url=http%3A%2F%2Fexample.com%2F', 403],
    ['quenfall-icon://remote/?w=5', 403],
    ['quenfall-icon://elsewhere/', 403],
  ])('%s is answered with %i', async (url, status) => {
    const stores = { icons: new IconStore(folder), images: new RemoteImages({ folder }) };
    expect(await answerImageRequest(url, stores)).toMatchObject({ status });
  });

  it.each([
    ['w=256&p=1', { maxWidth: 256, persist: true }],
    ['w=10000', { maxWidth: 4096, persist: false }],
    ['w=0', { persist: false }],
    ['w=abc&p=2', { persist: false }],
  ])('reads from "%s" how wide a picture may be and whether to keep it', (query, wishes) => {
    const url = `quenfall-icon://remote/?url=${encodeURIComponent('https://a.b/c?d=e')}&${query}`;
    expect(parseRemoteImageUrl(url)).toEqual({ remote: 'https://a.b/c?d=e', ...wishes });
  });
});

describe('the formats of pictures', () => {
  const picture = (width = 30, height = 20) =>
    sharp({ create: { width, height, channels: 3, background: 'red' } });

  it.each(['png', 'jpeg', 'gif', 'webp'] as const)('reads the size of %s', async (format) => {
    const bytes = await picture().toFormat(format).toBuffer();
    expect(sniffImageMimeType(bytes)).toBe(`image/${format}`);
    expect(readImageDimensions(bytes)).toEqual({ width: 30, height: 20 });
    expect(readImageDimensions(bytes.subarray(0, 9))).toBeUndefined();
  });

  it('reads the size of lossless WebP', async () => {
    const bytes = await picture().webp({ lossless: true }).toBuffer();
    expect(readImageDimensions(bytes)).toEqual({ width: 30, height: 20 });
  });

  /** The beginning of a picture's file, as only that is read. */
  const head = (type: 'png' | 'gif', width: number, height: number): Buffer => {
    const bytes = Buffer.alloc(30);
    if (type === 'gif') {
      bytes.write('GIF89a');
      bytes.writeUInt16LE(width, 6);
      bytes.writeUInt16LE(height, 8);
    } else {
      bytes.write('\x89PNG', 'latin1');
      bytes.write('IHDR', 12);
      bytes.writeUInt32BE(width, 16);
      bytes.writeUInt32BE(height, 20);
    }
    return bytes;
  };
  it.each([
    ['png', 5000, 5000, 256, { width: 256 }],
    ['png', 200, 100, 256, 'keep'],
    ['png', 100, 20_000, 256, { width: 26 }],
    ['png', 7000, 7000, 256, 'refuse'],
    ['png', 0, 10, 256, 'refuse'],
    ['gif', 5000, 5000, 256, 'refuse'],
    ['gif', 3000, 3000, 256, 'keep'],
  ] as const)('a %s of %i x %i for a width of %i: %j', (type, width, height, maxWidth, plan) => {
    expect(planImageResize(head(type, width, height), maxWidth)).toEqual(plan);
  });

  it('shows no picture that would take gigabytes to unpack', () => {
    const sizes = [4000, 4001].map((edge) => toDataUrl('image/png', head('png', edge, edge)));
    expect(sizes).toEqual([expect.stringMatching(/^data:image\/png;base64,iVBORw/), undefined]);
    expect(toDataUrl('image/png', Buffer.from('BM'))).toBeUndefined();
  });
});

describe('remote images', () => {
  let service: StandIn;
  beforeAll(async () => void (service = await new StandIn('pictures').start()));
  afterAll(() => service.stop());
  beforeEach(() => void (service.requests.length = 0));

  const clock = new ManualClock(Date.now());
  const open = (): RemoteImages => new RemoteImages({ folder, clock });
  const ask = (images: RemoteImages, name: string, persist = false, maxWidth?: number) =>
    images.getRemoteImage({
      remote: `${service.url}/${name}`,
      persist,
      ...(maxWidth && { maxWidth }),
    });

  it('fetches a picture once, and scales it down', async () => {
    const large = sharp({ create: { width: 400, height: 200, channels: 3, background: 'red' } });
    service.get('/large.jpg', await large.jpeg().toBuffer());
    const images = open();
    const answers = await Promise.all([
      ask(images, 'large.jpg', false, 100),
      ask(images, 'large.jpg', false, 100),
    ]);
    expect(answers[0]).toBe(answers[1]);
    expect(await ask(images, 'large.jpg', false, 100)).toBe(answers[0]);
    expect(service.requests).toHaveLength(1);
    expect(sniffImageMimeType(answers[0]!)).toBe('image/jpeg');
    expect(readImageDimensions(answers[0]!)).toEqual({ width: 100, height: 50 });
  });

  it('leaves an address alone for five minutes after a refusal', async () => {
    const images = open();
    expect(await ask(images, 'late.png')).toBeUndefined();
    service.get('/late.png', Buffer.from('here'));
    expect(await ask(images, 'late.png')).toBeUndefined();
    expect(service.requests).toHaveLength(1);
    clock.advance(300_000);
    expect((await ask(images, 'late.png'))?.toString()).toBe('here');
  });

  it.each([{ cutAfterBytes: 2 }, { status: 503 }])('asks again at once after %o', async (why) => {
    const images = open();
    service.get('/back.png', Buffer.from('here'));
    service.trouble('/back.png', why, 1);
    expect(await ask(images, 'back.png')).toBeUndefined();
    expect((await ask(images, 'back.png'))?.toString()).toBe('here');
  });

  it('accepts a larger file only if the picture is to be scaled down', async () => {
    service.get(
      '/huge.gif',
      Buffer.concat([Buffer.from('GIF89a'), Buffer.alloc(9 * 1024 * 1024, 1)]),
    );
    expect(await ask(open(), 'huge.gif')).toBeUndefined();
    expect(await ask(open(), 'huge.gif', false, 4096)).toBeDefined();
  });

  it('serves from disk across starts, and refreshes what is old behind the scenes', async () => {
    service.get('/kept.png', Buffer.from('first'));
    await ask(open(), 'kept.png', true);
    expect((await ask(open(), 'kept.png', true))?.toString()).toBe('first');
    expect(service.requests).toHaveLength(1);

    service.get('/kept.png', Buffer.from('second'));
    const [file = ''] = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) =>
      /[0-9a-f]{40}$/.test(name),
    );
    const eightDaysAgo = clock.now() / 1000 - 8 * 86_400;
    utimesSync(path.join(folder, file), eightDaysAgo, eightDaysAgo);
    const images = open();
    expect((await ask(images, 'kept.png', true))?.toString()).toBe('first');
    await until(async () =>
      expect((await ask(images, 'kept.png', true))?.toString()).toBe('second'),
    );
  });
});
