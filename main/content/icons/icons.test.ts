/*
 * Tests the way of a picture from its address or data URL to the bytes that a page gets: the icon
 * store, the address parser, the format readers and the remote images. Each test has its own
 * temporary folder, which serves as the store or the cache on disk. Most headers are built by
 * hand, byte by byte, so that they can claim sizes no real file of that length would have. The
 * remote tests also share one local server and one clock that moves only when told.
 */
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

/**
 * The content is encoded as base64 whatever the type says, so the type must carry the base64
 * parameter itself if the store is to accept it.
 */
const dataUrl = (text: string | Buffer, type = 'image/png;base64'): string =>
  `data:${type},${Buffer.from(text).toString('base64')}`;

/**
 * The flags 0x80 announce a colour table of 3 * 2 = 6 bytes, so the blocks begin at byte 13 + 6 =
 * 19, where gifFrames starts to look.
 */
const gif = (width: number, height: number, ...blocks: Buffer[]): Buffer =>
  Buffer.concat([
    Buffer.from('GIF89a'),
    Buffer.from(Uint16Array.of(width, height).buffer),
    // With two colours.
    Buffer.from([0x80, 0, 0, 0, 0, 0, 9, 9, 9]),
    ...blocks,
  ]);
/**
 * Takes left, top, width and height. The last bytes are flags without a colour table, the code
 * size, one piece of length 1 and the empty piece that ends the frame.
 */
const frame = (...placeAndSize: number[]): Buffer =>
  Buffer.concat([
    Buffer.from(','),
    Buffer.from(Uint16Array.from(placeAndSize).buffer),
    Buffer.from([0, 2, 1, 9, 0]),
  ]);
/** Says that it has one pixel, and has millions. */
const LYING_GIF = gif(1, 1, frame(0, 0, 32_000, 16_000));

describe('the icon store', () => {
  let store: IconStore;
  beforeEach(() => void (store = new IconStore(folder)));

  it('keeps one file for each instance, and gives a copy its own', async () => {
    const first = store.externalizeIcon('one', dataUrl('old'));
    // The file is named after the SHA-1 of its content, so a new picture gets a new address.
    expect(first).toMatch(/^quenfall-icon:\/\/icons\/one\/[0-9a-f]{40}\.png$/);
    // Parameters may stand between the type and base64, with spaces around them.
    const second = store.externalizeIcon('one', dataUrl('new', 'image/jpeg; charset=x; base64'));
    // An address that already belongs to this instance passes through unchanged.
    expect(store.externalizeIcon('one', second)).toBe(second);
    expect(readdirSync(path.join(folder, 'one'))).toHaveLength(1);
    expect(await store.readStoredIcon(second)).toEqual({
      bytes: Buffer.from('new'),
      mimeType: 'image/jpeg',
    });

    // Handing the address of one instance to another copies the file, so the copy must outlive the
    // removal of the first folder.
    const copy = store.externalizeIcon('two', second);
    store.removeStoredIcons('one');
    expect(copy).toContain('/two/');
    expect((await store.readStoredIcon(copy))?.bytes.toString()).toBe('new');
    expect(await store.readStoredIcon(second)).toBeNull();
    // The source is gone by now, so there is nothing to copy and the address comes back as it was.
    expect(store.externalizeIcon('three', second)).toBe(second);
  });

  // The first five rows fail on the icon: no data URL, an unknown type, no base64 parameter, no
  // comma. The last two have a good icon but an instance id that can't be a folder name.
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

  // The new file can't be created below a plain file. The store catches the error and returns the
  // data URL, so the picture isn't lost.
  it('keeps an icon inline when the disk refuses it', () => {
    writeFileSync(path.join(folder, 'one'), 'a file where the folder should be');
    expect(store.externalizeIcon('one', dataUrl('x'))).toBe(dataUrl('x'));
  });

  // Storing doesn't look at the size; reading does. The header says 1 x 1, but the frame makes it
  // 32,000 x 16,000, or 512 million pixels, so the answer is the same as for a missing file.
  it('gives out no huge icon that is already stored', async () => {
    const url = store.externalizeIcon('one', dataUrl(LYING_GIF, 'image/gif;base64'));
    expect(readdirSync(path.join(folder, 'one'))).toHaveLength(1);
    const stores = { icons: store, images: new RemoteImages({ folder }) };
    expect(await answerImageRequest(url, stores)).toMatchObject({ status: 404 });
  });

  // Joined to the store's folder, ".." would mean its parent and an empty id the store itself, so
  // both must be turned away before anything is deleted.
  it('removes nothing for an invalid instance id', () => {
    mkdirSync(path.join(folder, 'one'));
    store.removeStoredIcons('..');
    store.removeStoredIcons('');
    expect(readdirSync(folder)).toEqual(['one']);
  });
});

describe('the addresses of pictures', () => {
  const name = `${'a'.repeat(40)}.png`;
  // A malformed address gets 403. The single 404 is for a well-formed one whose file doesn't
  // exist, which shows that the others fail on their form and not on the empty folder.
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

  // A width above 4096 is lowered to it, while 0 and text count as no width at all. Only p=1 asks
  // to keep the picture. The remote address has a query of its own, which must survive the
  // encoding.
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
    // Nine bytes are too few for the size in all four formats, and the reader must say so instead
    // of reading past the end.
    expect(readImageDimensions(bytes.subarray(0, 9))).toBeUndefined();
  });

  // Lossless files have a VP8L chunk, which packs both sides, each less one, into 14 bits apiece.
  // The test above covers only the lossy kind.
  it('reads the size of lossless WebP', async () => {
    const bytes = await picture().webp({ lossless: true }).toBuffer();
    expect(readImageDimensions(bytes)).toEqual({ width: 30, height: 20 });
  });

  const block = (content: string): Buffer => Buffer.from(`!${content}`, 'latin1');
  /** The beginning of a JPEG, with something before the segment that names the size. */
  const jpeg = (before: string): Buffer =>
    Buffer.from(`\xff\xd8${before}\xff\xc0\0\x11\b\0\x14\0\x1e\x03\x01`, 'latin1');
  const SMALL = frame(0, 0, 30, 20);
  // Where a frame reaches over the edge, 80 + 50 = 130 widens the picture, but 10 + 50 = 60 leaves
  // the height at 100. The commas in the comment block equal the byte that starts a frame and must
  // be skipped. In the GIF without a repetition, the first zero stands in the counter's place and
  // the second ends the block; taking the first for the end would miss the frame.
  it.each([
    ['GIF with a larger frame', LYING_GIF, 32_000, 16_000],
    ['GIF whose frame reaches over the edge', gif(100, 100, frame(80, 10, 50, 50)), 130, 100],
    ['GIF with a larger second frame', gif(9, 9, SMALL, frame(0, 0, 99, 99)), 30, 20],
    ['GIF with a comment', gif(1, 1, block('\xfe\x02,,\0'), SMALL), 30, 20],
    ['GIF that repeats', gif(1, 1, block('\xff\vNETSCAPE2.0\x03\x01\0\0\0'), SMALL), 30, 20],
    ['GIF without a repetition', gif(1, 1, block('\xff\vNETSCAPE2.0\0\0'), SMALL), 30, 20],
    ['JPEG with a fill byte', jpeg('\xff\xff\xfe\0\x03.'), 30, 20],
    ['JPEG with bytes between its segments', jpeg('\xff\0\xc0\xff\xd0.'), 30, 20],
    ['JPEG with a segment of no length', jpeg('\xff\xfe\0\0'), 30, 20],
  ])('reads the size of a %s as a browser does', (_, bytes, width, height) => {
    expect(readImageDimensions(bytes)).toEqual({ width, height });
  });

  /** The beginning of a picture's file, as only that is read. */
  const png = (width: number, height: number, more = ''): Buffer => {
    // The signature, length and name take 16 bytes, and the 17 zeros are the 13 bytes of IHDR and
    // its checksum. Further chunks therefore start at byte 33, where isMovingPng arrives after 8 +
    // 12 + 13.
    const bytes = Buffer.from(`\x89PNG\r\n\x1a\n\0\0\0\rIHDR${'\0'.repeat(17)}${more}`, 'latin1');
    bytes.writeUInt32BE(width, 16);
    bytes.writeUInt32BE(height, 20);
    return bytes;
  };
  // At 256, the tall PNG is limited by its area: the scale is 0.256, and 25.6 rounds to 26. 7000 x
  // 7000 is above the 40 million that may be scaled. GIFs aren't scaled, so 25 million pixels are
  // refused and 9 million kept.
  it.each([
    ['png', 5000, 5000, 256, { width: 256 }],
    ['png', 200, 100, 256, 'keep'],
    ['png', 100, 20_000, 256, { width: 26 }],
    ['png', 7000, 7000, 256, 'refuse'],
    ['png', 0, 10, 256, 'refuse'],
    ['gif', 5000, 5000, 256, 'refuse'],
    ['gif', 3000, 3000, 256, 'keep'],
  ] as const)('a %s of %i x %i for a width of %i: %j', (type, width, height, maxWidth, plan) => {
    const bytes = type === 'png' ? png(width, height) : gif(width, height);
    expect(planImageResize(bytes, maxWidth)).toEqual(plan);
  });

  it('shows no picture that would take gigabytes to unpack', () => {
    // 4000 x 4000 is exactly the 16 million allowed, and 4001 x 4001 is just above.
    const sizes = [4000, 4001].map((edge) => toDataUrl('image/png', png(edge, edge)));
    expect(sizes).toEqual([expect.stringMatching(/^data:image\/png;base64,iVBORw/), undefined]);
    // No size can be read from these bytes, and the declared type doesn't make up for that.
    expect(toDataUrl('image/png', Buffer.from('BM'))).toBeUndefined();
  });

  // VP8X stores each side less one in three bytes, lowest first: 1500 becomes 1499, or 0xdb, 0x05,
  // 0. The flags land at byte 20, where the bit 2 means animation.
  const webp = (flags: string) => (edge: number) => {
    const size = String.fromCharCode((edge - 1) & 0xff, (edge - 1) >> 8, 0);
    return Buffer.from(`RIFF....WEBPVP8X\n\0\0\0${flags}\0\0\0${size}${size}`, 'latin1');
  };
  // 1500 x 1500 is 2.25 million pixels, between the limit for moving pictures of 2,097,152 and the
  // 16 million for still ones. 1024 x 1024 is below both, so it is shown either way.
  it.each<[string, boolean, (edge: number) => Buffer]>([
    ['GIF', true, (edge) => gif(edge, edge, SMALL)],
    ['moving GIF', false, (edge) => gif(edge, edge, SMALL, SMALL)],
    ['PNG with one frame', true, (edge) => png(edge, edge, '\0\0\0\bacTL\0\0\0\x01')],
    ['moving PNG', false, (edge) => png(edge, edge, '\0\0\0\bacTL\0\0\0\x02')],
    ['WebP', true, webp('\0')],
    ['moving WebP', false, webp('\x02')],
  ])('shows a %s of 1024 x 1024; of 1500 x 1500: %s', (_, isShown, make) => {
    const shown = [1024, 1500].map((edge) => toDataUrl('image/png', make(edge)) !== undefined);
    expect(shown).toEqual([true, isShown]);
  });
});

describe('remote images', () => {
  let service: StandIn;
  beforeAll(async () => void (service = await new StandIn('pictures').start()));
  afterAll(() => service.stop());
  // Emptied before each test because the server is shared and tests count the requests.
  beforeEach(() => void (service.requests.length = 0));

  // Starts at the real time because files written by a test get real times. It isn't reset between
  // tests.
  const clock = new ManualClock(Date.now());
  // A new instance on the same folder stands for a restart: what was in memory is gone, what is on
  // disk remains.
  const open = (): RemoteImages => new RemoteImages({ folder, clock });
  const ask = (images: RemoteImages, name: string, persist = false, maxWidth?: number) =>
    images.getRemoteImage({
      remote: `${service.url}/${name}`,
      persist,
      ...(maxWidth && { maxWidth }),
    });

  // Finds the cached picture by its name, which ends in 40 hex digits without an extension.
  // Expects that a picture was persisted before.
  const storedFile = (): string => {
    const names = readdirSync(folder, { recursive: true, encoding: 'utf8' });
    const name = names.find((each) => /[0-9a-f]{40}$/.test(each))!;
    return path.join(folder, name);
  };

  it('fetches a picture once, and scales it down', async () => {
    const large = sharp({ create: { width: 400, height: 200, channels: 3, background: 'red' } });
    service.get('/large.jpg', await large.jpeg().toBuffer());
    const images = open();
    const answers = await Promise.all([
      ask(images, 'large.jpg', false, 100),
      ask(images, 'large.jpg', false, 100),
    ]);
    // The very same buffer, not just equal bytes: requests made at the same time share one
    // download and one scaling.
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
    // The picture exists by now, but the refusal is remembered, so no second request goes out
    // until the clock has moved by 300,000 ms.
    expect(await ask(images, 'late.png')).toBeUndefined();
    expect(service.requests).toHaveLength(1);
    clock.advance(300_000);
    expect((await ask(images, 'late.png'))?.toString()).toBe('here');
  });

  // A broken transfer or a 503 may pass quickly, so unlike a refusal it isn't remembered: the
  // second call succeeds without moving the clock.
  it.each([{ cutAfterBytes: 2 }, { status: 503 }])('asks again at once after %o', async (why) => {
    const images = open();
    service.get('/back.png', Buffer.from('here'));
    service.trouble('/back.png', why, 1);
    expect(await ask(images, 'back.png')).toBeUndefined();
    expect((await ask(images, 'back.png'))?.toString()).toBe('here');
  });

  // The filler of ones also lands in the header and gives 257 x 257, which planImageResize keeps
  // at 4096. Zeros would give an empty size, which it refuses.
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
    // utimesSync takes seconds, while the clock counts milliseconds.
    const eightDaysAgo = clock.now() / 1000 - 8 * 86_400;
    utimesSync(storedFile(), eightDaysAgo, eightDaysAgo);
    const images = open();
    // The old picture is served at once, and the new one only after the download in the
    // background, hence the repeated asking below.
    expect((await ask(images, 'kept.png', true))?.toString()).toBe('first');
    await until(async () =>
      expect((await ask(images, 'kept.png', true))?.toString()).toBe('second'),
    );
  });

  it('replaces a huge picture that is already on disk', async () => {
    service.get('/lying.gif', gif(30, 20));
    const first = await ask(open(), 'lying.gif', true, 256);
    // The file has just been written, so its age can't be why it is fetched again; only its 512
    // million pixels can.
    writeFileSync(storedFile(), LYING_GIF);
    expect(await ask(open(), 'lying.gif', true, 256)).toEqual(first);
  });
});
