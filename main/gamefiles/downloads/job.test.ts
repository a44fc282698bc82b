/*
 * Runs download jobs and single tasks against a test server and judges them by three things: the
 * returned result, the files on disk and the requests the server recorded. The server is shared by
 * all tests, while the hooks give each test a new folder, an empty request list and the usual
 * answer at `/file`. A test usually puts files in place first, sets up the server's trouble, then
 * starts a job through `run`. The Range headers of the requests tell whether a download continued
 * its partial file or began anew.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import {
  afterAll,
  afterEach,
  beforeAll,
  beforeEach,
  describe,
  expect,
  onTestFinished,
  test,
  vi,
} from 'vitest';
import { whenFlushFails } from '../../../tests/failing-flush.ts';
import { logged } from '../../../tests/logged.ts';
import { until } from '../../../tests/until.ts';
import { hashOf, jar } from '../../../tests/services/archives.ts';
import { StandIn, type StandInAnswer, type Trouble } from '../../../tests/services/server.ts';
import type { DownloadJobProgress } from './job-progress.ts';
import { DownloadJob, type DownloadJobOptions } from './job.ts';
import { contentTask, runtimeFileTask, UncheckedLibraryTask } from './task-kinds.ts';
import { DownloadTask } from './task.ts';

/**
 * Fourteen bytes long. The expected ranges, request counts and size errors below follow from this
 * length, so another text would change them.
 */
const CONTENT = 'the whole file';
const SHA1 = hashOf(CONTENT);

let service: StandIn;
let folder: string;
beforeAll(async () => void (service = await new StandIn('files').start()));
afterAll(() => service.stop());
// The request list is emptied in place because the server keeps using the same array. `/file` is
// registered again since some tests replace its content.
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'downloads-'));
  service.requests.length = 0;
  service.get('/file', CONTENT);
});
afterEach(() => {
  service.recover();
  rmSync(folder, { recursive: true });
});

/**
 * A function, because `folder` changes before each test. The `sub` folder doesn't exist at first:
 * either `leave` or the download has to create it.
 */
const target = () => path.join(folder, 'sub', 'file');
/**
 * By default everything fits what the server sends at `/file`. A test passes another address, size
 * or hash to make just that part wrong.
 */
const file = (address = '/file', size = CONTENT.length, sha1 = SHA1) =>
  new DownloadTask(service.url + address, target(), size, 'library', sha1);
/**
 * Prepares what an earlier run would have left: `file` is the finished download, `file.tmp` the
 * partial one that a later attempt may continue.
 */
const leave = (name: string, content: string | Buffer) => {
  mkdirSync(path.dirname(target()), { recursive: true });
  writeFileSync(path.join(folder, 'sub', name), content);
};
const left = () => readdirSync(path.join(folder, 'sub'));

/**
 * Makes a new job each time, since a job keeps its tasks, counts and failures. With a first wait
 * of 1 ms, the four waits between five attempts take 1, 2, 4 and 8 ms instead of as many seconds.
 * The options come last, so a test can ask for longer waits.
 */
function run(tasks: DownloadTask[], options?: DownloadJobOptions) {
  const job = new DownloadJob();
  job.addFiles(tasks);
  return job.downloadAll({ firstWaitMs: 1, ...options });
}

describe('a file', () => {
  // The upper-case text has the same 14 bytes as the right one, so only the hash can tell them
  // apart. `short` already differs in size.
  test.each([
    ['is right is not fetched', CONTENT, 0],
    ['has another size is fetched', 'short', 1],
    ['has other content is fetched', CONTENT.toUpperCase(), 1],
  ])('that %s', async (_, present, requests) => {
    leave('file', present);
    expect(await run([file()])).toMatchObject({ success: true, failed: 0 });
    expect(readFileSync(target(), 'utf8')).toBe(CONTENT);
    expect(service.requests).toHaveLength(requests);
  });

  test('that was checked is read again only when it was touched', async () => {
    const touch = (year: number) => utimesSync(target(), new Date(), new Date(year, 1, 1));
    leave('file', CONTENT);
    touch(2020);
    await run([file()]);
    // Wrong content, but with the same size and modification time as the file checked before. The
    // next run makes no request, which shows that it relied on the remembered check and didn't
    // read the file. The new time then makes it read the file and find the wrong hash.
    leave('file', CONTENT.toUpperCase());
    touch(2020);
    await run([file()]);
    expect(service.requests).toEqual([]);
    touch(2021);
    await run([file()]);
    expect(service.requests).toHaveLength(1);
  });

  // Each row gives the partial file, the server's answer to the first request only, and the Range
  // header of every request, with `undefined` for a request for the whole file. `the w` has five
  // bytes, hence `bytes=5-`. `THE` is continued to `THE whole file`, which has the right size but
  // the wrong hash, so a second request starts from the beginning.
  test.each<[string, string, StandInAnswer | undefined, (string | undefined)[]]>([
    ['goes on where an earlier attempt ended', CONTENT.slice(0, 5), undefined, ['bytes=5-']],
    ['begins anew when the server can’t go on', 'the w', { status: 416 }, ['bytes=5-', undefined]],
    ['begins anew when a filter forbids parts', 'the w', { status: 403 }, ['bytes=5-', undefined]],
    ['begins anew when the server fails at it', 'the w', { status: 500 }, ['bytes=5-', undefined]],
    ['begins anew when the server sends all', 'the w', { body: CONTENT }, ['bytes=5-']],
    ['needs no request when all of it had arrived', CONTENT, undefined, []],
    ['begins anew when something else had arrived', CONTENT.toUpperCase(), undefined, [undefined]],
    ['begins anew when it continued another file', 'THE', undefined, ['bytes=3-', undefined]],
  ])('%s', async (_, partial, trouble, ranges) => {
    leave('file.tmp', partial);
    if (trouble) service.trouble('/file', trouble, 1);
    expect(await run([file()])).toMatchObject({ success: true });
    expect(readFileSync(target(), 'utf8')).toBe(CONTENT);
    expect(service.requests.map(({ headers }) => headers.range)).toEqual(ranges);
    // The partial file must have become the finished one, with no `.tmp` left beside it.
    expect(left()).toEqual(['file']);
  });

  // The last column counts the requests. A 404 ends the matter after one, as the file has no other
  // source. The other troubles last through all five attempts, including a wrong hash, which is
  // retried without a wait.
  test.each<[string, Trouble, object, number]>([
    ['is gone', { status: 404 }, { reason: 'http', status: 404, raw: 'HTTP 404: Not Found' }, 1],
    ['can’t be had now', { status: 503 }, { reason: 'http', status: 503 }, 5],
    ['is not the expected one', { body: 'another' }, { reason: 'hash_mismatch' }, 5],
    ['always breaks off', { cutAfterBytes: 0 }, { reason: 'network' }, 5],
  ])('that %s is given up after a while', async (_, trouble, reason, attempts) => {
    leave('file', 'the old one');
    service.trouble('/file', trouble);
    const result = await run([file()]);
    expect(result).toMatchObject({
      success: false,
      failed: 1,
      failedFiles: [{ path: target(), ...reason }],
      reasons: [{ count: 1 }],
    });
    expect(service.requests).toHaveLength(attempts);
    // The old file stays until a new one is complete and checked, so a failed download doesn't
    // cost the user what was there.
    expect(readFileSync(target(), 'utf8')).toBe('the old one');
  });

  // A file stands where the folder should be, so the folder can't be created. Its name contains
  // `Network` and appears in the error text: a classification that searched the text for that word
  // would wrongly report a network failure.
  test('that the disk refuses is not blamed on the network', async () => {
    const folderOfPack = path.join(folder, 'Network SMP');
    writeFileSync(folderOfPack, 'in the way');
    const place = path.join(folderOfPack, 'file');
    const task = new DownloadTask(`${service.url}/file`, place, CONTENT.length, 'content', SHA1);
    expect(await run([task])).toMatchObject({
      error: { code: expect.any(String) },
      failedFiles: [{ reason: 'other', raw: expect.stringContaining(folderOfPack) }],
    });
  });

  // The failing flush makes the library's first attempt fail, so it is requested twice. The asset
  // is requested once, as the failure doesn't touch it: three requests together.
  test('gets its name when it is safe from a power cut, unless it is one of thousands', async () => {
    const place = (type: string) => path.join(folder, type);
    for (const type of ['library', 'asset'] as const) {
      const task = new DownloadTask(`${service.url}/file`, place(type), CONTENT.length, type, SHA1);
      await whenFlushFails('EIO', () => run([task]));
      expect(readFileSync(place(type), 'utf8')).toBe(CONTENT);
    }
    // The library came twice: the first one could have been lost.
    expect(service.requests).toHaveLength(3);
  });

  // Five bytes arrive, then nothing. The task's own time limit ends the attempt, which must not be
  // taken for a cancelled job, and the next request continues after those five bytes.
  test('that falls silent is asked for again', async () => {
    service.trouble('/file', { stallAfterBytes: 5 }, 1);
    const task = file();
    task.idleTimeoutMs = 100;
    expect(await run([task])).toMatchObject({ success: true, cancelled: false });
    expect(service.requests.map(({ headers }) => headers.range)).toEqual([undefined, 'bytes=5-']);
  });

  // The announced size is 1, yet 14 bytes are accepted because the hash is right. Then the limit
  // is set to 13, one byte too few, and neither the file nor its partial one may remain.
  test('may be larger than announced, but only up to a limit', async () => {
    const task = file('/file', 1);
    expect(await run([task])).toMatchObject({ success: true });
    rmSync(target());
    leave('file.tmp', CONTENT.slice(0, 5));
    task.maxBytes = CONTENT.length - 1;
    // The task keeps its count of attempts from the first run, so it is reset before the task is
    // used again.
    task.attempts = 0;
    const raw = expect.stringContaining('longer than');
    expect(await run([task])).toMatchObject({ failedFiles: [{ reason: 'other', raw }] });
    expect(left()).toEqual([]);
  });

  // Each request brings one byte, so 14 are needed, well beyond the usual five attempts. An
  // attempt that brings the file noticeably further must therefore not use up the limit.
  test('is asked for as long as it comes further', async () => {
    service.trouble('/file', { cutAfterBytes: 1 });
    const mod = contentTask(`${service.url}/file`, target(), CONTENT.length, { sha1: SHA1 });
    expect(await run([mod])).toMatchObject({ success: true });
    expect(service.requests).toHaveLength(CONTENT.length);
  });

  // Here one byte per request is too little to count: the file has 1400 bytes, of which 1000 are
  // there already. Without such a threshold the job would go on for 400 requests.
  test('is given up if it only comes further by next to nothing', async () => {
    const long = CONTENT.repeat(100);
    service.get('/file', long);
    service.trouble('/file', { cutAfterBytes: 1 });
    leave('file.tmp', long.slice(0, 1000));
    expect(await run([file('/file', long.length, hashOf(long))])).toMatchObject({ failed: 1 });
    expect(service.requests).toHaveLength(5);
  });

  // The 404 from `/lost` must not discard the five bytes that came from `/file`. Only requests to
  // `/file` are compared, since those to `/lost` don't matter here.
  test('goes on although one of its sources has it no more', async () => {
    service.trouble('/file', { cutAfterBytes: 5 }, 1);
    const task = file('/lost');
    task.fallbackUrls = [`${service.url}/file`];
    expect(await run([task])).toMatchObject({ success: true });
    expect(service.requestsTo('/file').map(({ headers }) => headers.range)).toEqual([
      undefined,
      'bytes=5-',
    ]);
  });

  test('has further sources, which don’t count as attempts', async () => {
    const task = file('/lost');
    task.fallbackUrls = [`${service.url}/lost-too`, `${service.url}/file`];
    expect(await run([task])).toMatchObject({ success: true });
    expect(task.attempts).toBe(1);
  });

  // The 404 comes from the last source, but the 503 has to be reported. A 404 could make the job
  // give up at once, although the busy server may have the file later.
  test('isn’t gone as long as one of its sources may still have it', async () => {
    service.trouble('/busy', { status: 503 });
    const task = file('/busy');
    task.fallbackUrls = [`${service.url}/lost`];
    expect(await run([task])).toMatchObject({ failedFiles: [{ status: 503 }] });
  });

  test.skipIf(process.platform === 'win32')('that is a program becomes executable', async () => {
    const raw = { url: `${service.url}/file`, sha1: SHA1, size: CONTENT.length };
    await run([runtimeFileTask(raw, target(), { executable: true })]);
    expect(statSync(target()).mode & 0o111).not.toBe(0);
  });
});

describe('a file without a known hash', () => {
  const library = (address = `${service.url}/file`) => new UncheckedLibraryTask(address, target());

  // The published text may hold a file name after the hash, and the hash may be in upper case. The
  // first run fails and leaves no file, so the second has to download it.
  test('is compared with what the repository publishes', async () => {
    service.get('/file.sha1', `${hashOf('another')}  file`);
    expect((await run([library()])).reasons).toMatchObject([{ reason: 'hash_mismatch' }]);
    service.get('/file.sha1', SHA1.toUpperCase());
    expect(await run([library()])).toMatchObject({ success: true });
  });

  // `force` has a file checked that would otherwise count as present. The damaged one needs only
  // one request for the hash, which serves both the check and the download.
  test.each([
    ['stays where it is sound', CONTENT, ['/file.sha1']],
    ['is replaced where it is damaged', 'damaged', ['/file.sha1', '/file']],
  ])('%s, in a repair', async (_, present, requests) => {
    service.get('/file.sha1', SHA1);
    leave('file', present);
    expect(await run([Object.assign(library(), { force: true })])).toMatchObject({ success: true });
    expect(readFileSync(target(), 'utf8')).toBe(CONTENT);
    expect(service.requests.map((request) => request.path)).toEqual(requests);
  });

  // No hash can be had here, so the archive itself has to show whether it is whole. Without its
  // last byte the ZIP end record is cut off; the file then counts as damaged, and the repair fails
  // as the server can't replace it.
  test.each([404, 503])('is kept, if it is whole, where the server answers %i', async (status) => {
    service.trouble('/', { status });
    const repair = async () => (await run([Object.assign(library(), { force: true })])).success;
    const whole = await jar({ 'a.class': CONTENT });
    leave('file', whole);
    expect(await repair()).toBe(true);
    leave('file', whole.subarray(0, -1));
    expect(await repair()).toBe(false);
  });

  describe('that is called an archive', () => {
    const page = '<html>This address is blocked.</html>';
    const place = () => path.join(folder, 'loader.jar');
    // The parameter `file` hides the helper of the same name: here it is a path, not a task.
    const fetchInto = (file: string, force: boolean) =>
      run([Object.assign(new UncheckedLibraryTask(`${service.url}/file`, file), { force })]);

    test('is no page of a filter, which leaves the earlier one in its place', async () => {
      // The filter answers so for every address, also for that of the hash.
      service.trouble('/', { body: page });
      const missing = await fetchInto(place(), false);
      expect(missing.failedFiles).toMatchObject([
        { reason: 'hash_mismatch', raw: 'Type mismatch: expected a ZIP archive, got text/plain' },
      ]);
      expect(readdirSync(folder)).toEqual([]);

      // With a sound archive already in place, the repair succeeds although the server offers
      // nothing but the page, and the archive stays byte for byte the same.
      const sound = await jar({ 'a.class': CONTENT });
      writeFileSync(place(), sound);
      expect(await fetchInto(place(), true)).toMatchObject({ success: true });
      expect(readFileSync(place())).toEqual(sound);
      // Other libraries, such as lists of names, may be texts.
      expect(await fetchInto(path.join(folder, 'names.txt'), false)).toMatchObject({
        success: true,
      });
    });

    test('replaces such a page in a repair, even if something within the archive is damaged', async () => {
      const odd = await jar({ 'a.class': CONTENT });
      // Flips one bit just behind the entry's name at the start of the archive. The archive keeps
      // its structure, and with no published hash to contradict it, it is accepted in place of the
      // page.
      odd[odd.indexOf('a.class') + 'a.class'.length]! ^= 1;
      service.get('/file', odd);
      service.trouble('/file.sha1', { status: 404 });
      writeFileSync(place(), page);
      expect(await fetchInto(place(), true)).toMatchObject({ success: true });
      expect(readFileSync(place())).toEqual(odd);
    });
  });

  // Calls the task directly, so there is a single attempt and no retry by a job.
  test('leaves no part behind, which nothing could prove right', async () => {
    service.trouble('/file', { cutAfterBytes: 5 });
    expect(await library().download()).toMatchObject({ success: false });
    expect(left()).toEqual([]);
  });

  // The same task is tried three times: the first attempt gets five bytes, the second gets only
  // errors, the third continues. The failure in between must not delete the partial file.
  test('goes on after an outage when the repository publishes its hash', async () => {
    service.get('/file.sha1', SHA1);
    service.trouble('/file.sha1', { delayMs: 0 }, 1);
    service.trouble('/file', { cutAfterBytes: 5 }, 1);
    const task = library();
    await task.download();
    service.trouble('/file', { status: 503 });
    await task.download();
    service.recover();
    expect(await task.download()).toMatchObject({ success: true });
    expect(service.requests.at(-1)!.headers.range).toBe('bytes=5-');
  });

  // Names under `.invalid` never resolve, so an error that speaks of `https` shows that the
  // address was refused for its protocol and not for a failed lookup.
  test('comes over a protected connection, or not at all', async () => {
    const task = library('http://files.invalid/file');
    const error = { message: expect.stringContaining('https') };
    expect(await task.download()).toMatchObject({ success: false, error });
    expect(existsSync(target())).toBe(false);
  });

  // Without a hash the size is the only check. An expected size of 0 means unknown, so an empty
  // answer would match it by number and has to be refused separately.
  test('must not be empty, nor of another size than was said', async () => {
    service.get('/empty', '');
    const content = (address: string, size: number) =>
      contentTask(service.url + address, target(), size, {});
    expect(await content('/empty', 0).download()).toMatchObject({
      error: { message: 'Size mismatch: expected non-empty, got 0' },
    });
    expect(await content('/file', 5).download()).toMatchObject({
      error: { message: `Size mismatch: expected 5, got ${CONTENT.length}` },
    });
    expect(left()).toEqual([]);
  });
});

describe('a job', () => {
  test('outlives an outage that is shorter than its waits together', async () => {
    service.trouble('/file', { status: 503 }, 4);
    const start = performance.now();
    expect(await run([file()], { firstWaitMs: 100 })).toMatchObject({ success: true });
    expect(service.requests.length).toBe(5);
    // The four waits are 100, 200, 400 and 800 ms, 1500 together. The lower bound leaves room for
    // timers that fire a little early.
    expect(performance.now() - start).toBeGreaterThan(1200);
  });

  test.skipIf(process.platform !== 'linux')(
    'ends at once when the disk is full, and deletes its unfinished files',
    async () => {
      leave('next.tmp', CONTENT.slice(0, 5));
      // Every write to `/dev/full` fails with ENOSPC. As the temporary file leads there, the first
      // bytes that are saved meet a full disk.
      symlinkSync('/dev/full', `${target()}.tmp`);
      // These share one path, so they wait for the first download instead of sending requests.
      // They also fill all 48 workers, so `next` at the end of the queue is never begun, yet its
      // old partial file must be deleted too.
      const others = Array.from({ length: 200 }, () => file());
      const next = new DownloadTask(service.url, path.join(folder, 'sub/next'), 9, 'content', SHA1);
      const running = run([file(), ...others, next]);
      await expect(running).rejects.toMatchObject({ code: 'ENOSPC' });
      expect(service.requests).toHaveLength(1);
      expect(left()).toEqual([]);
    },
  );

  test('tells how far it is, and never goes beyond the end', async () => {
    service.trouble('/file', { cutAfterBytes: 5 }, 2);
    const reports: DownloadJobProgress[] = [];
    // Files of unknown size, so that the total grows on the way.
    const tasks = [
      file('/file', 0),
      new UncheckedLibraryTask(`${service.url}/file`, `${folder}/b`),
    ];
    await run(tasks, { onProgress: (progress) => void reports.push(progress) });
    expect(reports.at(-1)).toMatchObject({ filesCompleted: 2, filesTotal: 2 });
    for (const { percentage } of reports) expect(percentage).toBeLessThanOrEqual(100);

    // The file is on disk now, so this run downloads nothing and must still report 100 percent.
    reports.length = 0;
    await run([file()], { onProgress: (progress) => void reports.push(progress) });
    expect(reports.at(-1)).toMatchObject({ percentage: 100, filesCompleted: 1, currentFile: '' });
  });

  test('shows no speed any more once the network is gone, but still how far it is', async () => {
    const secondsPassed = () => service.requests.length;
    // The clock advances one second per request. The first brings 5 bytes in 1000 ms, a speed of
    // 5. The second brings none, so the failed attempt ends a window of 0 bytes and sets the speed
    // to 0, while the 5 bytes stay counted.
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => secondsPassed() * 1000);
    onTestFinished(() => clock.mockRestore());
    service.trouble('/file', { cutAfterBytes: 5 }, 1);
    service.trouble('/file', { cutAfterBytes: 0 });
    const reports: DownloadJobProgress[] = [];
    await run([file()], { onProgress: (progress) => void reports.push(progress) });
    expect(reports).toContainEqual(expect.objectContaining({ speed: 5, bytesDownloaded: 5 }));
    expect(reports.at(-1)).toMatchObject({ speed: 0, bytesDownloaded: 5 });
  });

  test('that is cancelled ends at once, and the next one goes on from there', async () => {
    service.trouble('/file', { stallAfterBytes: 5 }, 1);
    const cancelling = new AbortController();
    const task = file();
    // Keeps the original method, bound to its task, before it is replaced below. Calling
    // `task.download` inside the replacement would call itself without end.
    const download = task.download.bind(task);
    // With the first bytes that arrive.
    task.download = (_, signal) => download(() => cancelling.abort(), signal);
    const result = await run([task], { abortSignal: cancelling.signal });
    expect(result).toMatchObject({ success: false, cancelled: true, failed: 0 });
    expect(existsSync(target())).toBe(false);

    // Cancelling keeps the partial file, unlike a full disk, so a new job needs only the rest.
    expect(await run([file()])).toMatchObject({ success: true });
    expect(service.requests.at(-1)?.headers.range).toBe('bytes=5-');
  });

  test('logs of thousands of sounds and pictures only those that fail, without secrets', async () => {
    const asset = (name: string) =>
      new DownloadTask(`${service.url}/${name}?key=secret`, path.join(folder, name), 0, 'asset');
    // The first run downloads the file and the second finds it present. The two cases log in
    // different places, and neither may mention an asset.
    for (let time = 0; time < 2; time++) await run([asset('file')]);
    await run([asset('lost')]);
    expect(logged()).not.toMatch(/asset\w*: file |secret/);
    expect(logged()).toContain(`${path.join(folder, 'lost')}: HTTP 404`);
    expect(logged()).toContain(`(${service.url}/lost)`);
  });

  // The delay makes the two jobs overlap. They have separate tasks, so the waiting must go by the
  // file's path and work across jobs.
  test('waits for another one that fetches the same file', async () => {
    service.trouble('/file', { delayMs: 50 });
    const results = await Promise.all([run([file()]), run([file()])]);
    expect(results.map(({ success }) => success)).toEqual([true, true]);
    expect(service.requests).toHaveLength(1);
  });

  test('that waits for another one can be cancelled', async () => {
    service.trouble('/file', { stallAfterBytes: 5 });
    const [first, second] = [new AbortController(), new AbortController()];
    const fetching = run([file()], { abortSignal: first.signal });
    // Only once the first job has sent its request is it certain that the second one is the one
    // that waits.
    await until(() => expect(service.requests).toHaveLength(1));
    const waiting = run([file()], { abortSignal: second.signal });
    setTimeout(() => second.abort(), 20);
    expect(await waiting).toMatchObject({ cancelled: true, failed: 0 });
    // The first download is stalled and wouldn't end soon by itself. It is awaited so that it no
    // longer uses the folder when that is deleted after the test.
    first.abort();
    await fetching;
  });
});
