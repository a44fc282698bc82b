import { execFileSync } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import path from 'node:path';
import { Worker } from 'node:worker_threads';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { answerFile, jar } from '../../../tests/services/archives.ts';
import { StandIn } from '../../../tests/services/server.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { LIBRARIES_DIR, USER_DATA_DIR } from '../../core/paths.ts';
import { safeFreeTypeOption } from './safe-freetype.ts';

let mojang: StandIn;
beforeAll(async () => {
  mojang = await new StandIn('mojang').start();
  replaceEndpoints({ MINECRAFT_LIBRARIES_URL: `${mojang.url}/` });
});
afterAll(() => mojang.stop());
beforeEach(() => rmSync(LIBRARIES_DIR, { recursive: true, force: true }));

async function serve(library: string): Promise<void> {
  // The .git entry has "freetype" in its name too, so the search must also go by the extension.
  const file = await jar({ 'linux/x64/libfreetype.so': library, 'linux/x64/freetype.git': '' });
  mojang.on('GET', '/org/lwjgl/lwjgl-freetype/*', ({ path }) => answerFile(path, file));
}

const clock = new ManualClock();
const optionFor = (version: string) =>
  safeFreeTypeOption(
    { libraries: [{ name: `org.lwjgl:lwjgl-freetype:${version}` }], gameArch: 'x64' },
    clock,
  );

test('a game starts without the safe FreeType while it is downloaded, and later with it', async () => {
  await serve('needs GLIBC_2.2.5');
  const answering = Promise.withResolvers<void>();
  mojang.trouble('/', { until: answering.promise });
  const first = optionFor('3.3.3');
  // The call has run up to its wait by now, so these 15 seconds use up the whole first patience.
  clock.advance(15_000);
  expect(await first).toEqual([]);

  answering.resolve();
  const [option = ''] = await optionFor('3.3.3');
  const file = option.replace('-Dorg.lwjgl.freetype.libname=', '');
  expect(readFileSync(file, 'utf8')).toBe('needs GLIBC_2.2.5');
  // The path depends on the safe version, not on the game's, so the unpacked jar serves 3.4.1 as
  // well.
  mojang.cutOff();
  expect(await optionFor('3.4.1')).toEqual([option]);
  mojang.resume();
});

// In the first row, 2.999 is the newest version named and is above the system's. In the second,
// "-mojang" follows 3.4.3, so the pattern for unsafe versions doesn't match.
test.each([
  ['the system is too old for the safe one', '3.3.3', 'needs GLIBC_2.2.5 and GLIBC_2.999'],
  ['it is safe', '3.4.3-mojang-2.15.0', ''],
])('a game keeps its own FreeType if %s', async (_, version, library) => {
  await serve(library);
  expect(await optionFor(version)).toEqual([]);
});

test('the launcher doesn’t stand still while one of its threads copies a large file', async () => {
  await serve('needs GLIBC_2.2.5');
  const pipe = path.join(USER_DATA_DIR, 'pipe');
  execFileSync('mkfifo', [pipe]);
  const copy = `require('child_process').spawnSync('cat', ['${pipe}'], { timeout: 5000 })`;
  await using _ = new Worker(copy, { eval: true });
  // Opening a pipe for writing waits for a reader, so the worker's thread is already blocked in
  // "cat" when the option is asked for.
  await using file = await open(pipe, 'w');
  expect(await optionFor('3.3.3')).toHaveLength(1);
  // This fails if the thread no longer reads.
  await file.write('the rest');
});
