/*
 * Checks the building blocks around an installer's external programs: turning argument templates
 * into paths, reading a jar's main class, capping output, and marking steps as done. The mark
 * tests write small library files by hand, then ask whether a step still counts as done while its
 * files are remade or could not be flushed. The OptiFine tests put a shell script where the Java
 * executable would be, so each script decides what the patcher prints, writes and exits with. They
 * empty the data folder before each test, while the tests before them share it.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { whenFlushFails } from '../../../tests/failing-flush.ts';
import { gamesThatRun } from '../../../tests/games.ts';
import { jar, zip } from '../../../tests/services/archives.ts';
import { optifineInstaller } from '../../../tests/services/optifine.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { DATA_DIR, LIBRARIES_DIR, VERSIONS_DIR } from '../../core/paths.ts';
import { getGames } from '../../core/registry.ts';
import { detectOptifineInstaller } from '../../gamefiles/versions/optifine.ts';
import { registerGameRunner } from '../launch/game-runner.ts';
import { findMappingsTarget } from './client-mappings.ts';
import { isStepDone, markStepDone, redoStep, untilMade } from './install-mark.ts';
import { boundedOutput } from './java-program.ts';
import { patchOptifine } from './optifine-patch.ts';
import { substituteProcessorArg } from './processor-arguments.ts';
import { readJarMainClass } from './processors.ts';

beforeAll(() => registerGameRunner(() => gamesThatRun(() => [])));

// A name in braces is replaced by its value, and a value that is itself a coordinate becomes a
// path: `{PATCHED}` gives `[a:b:1:client]`, which ends as `/libs/a/b/1/b-1-client.jar`. Unknown
// names stay, and so does a coordinate in the middle of other text. `$&` must come through
// literally, although `String.replace` would read it as a pattern in a replacement string.
test.each([
  ['{MINECRAFT_JAR}', '/games/1.jar'],
  ['--output={PATCHED}', '--output=/libs/a/b/1/b-1-client.jar'],
  ['[a:b:1@txt]', '/libs/a/b/1/b-1.txt'],
  ['{SHA}', "'01'"],
  ['{NOBODY} [a:b:1] $&', '{NOBODY} [a:b:1] $&'],
  ['{DOLLARS}', '$&'],
])('a processor gets %s as %s', (arg, expected) => {
  const values = new Map([
    ['MINECRAFT_JAR', '/games/1.jar'],
    ['PATCHED', '[a:b:1:client]'],
    ['SHA', "'01'"],
    ['DOLLARS', '$&'],
  ]);
  expect(substituteProcessorArg(arg, values, '/libs')).toBe(expected);
});

test('no argument leads out of the libraries folder', () => {
  // The dots in the artifact and version would climb above `/libs` once they are joined to a path.
  expect(() => substituteProcessorArg('[a:..:../../x]', new Map(), '/libs')).toThrow('Refusing');
});

// A target is given only for the client side, for the same game version or none, and with no
// further option. `--sanitize` therefore yields undefined, as a plain download would not do what
// that option asks for.
test.each([
  ['--version 1.20.1 --side client --output a', 'a'],
  ['--side client --output a', 'a'],
  ['--version 1.20.1 --side server --output a', undefined],
  ['--version 1.20.2 --side client --output a', undefined],
  ['--version 1.20.1 --side client --output a --sanitize', undefined],
])('a processor with "%s" downloads the client’s mappings to %s', (options, target) => {
  const args = `--task DOWNLOAD_MOJMAPS ${options}`.split(' ');
  expect(findMappingsTarget(args, '1.20.1')).toBe(target);
});

test('a jar tells its main class, also over two lines', async () => {
  // The process id keeps test processes that run at the same time from writing the same file.
  const file = path.join(tmpdir(), `main-class-${process.pid}.jar`);
  const mainClassOf = async (manifest: string) => {
    writeFileSync(file, await jar({ 'META-INF/MANIFEST.MF': manifest }));
    return readJarMainClass(file);
  };
  // A manifest continues a long line after a line break and one space, and that space is not part
  // of the value: `net.tool` and `s.Main` join to `net.tools.Main`.
  expect(await mainClassOf('A: b\r\nMain-Class: net.tool\r\n s.Main\r\n')).toBe('net.tools.Main');
  await expect(mainClassOf('A: b\n')).rejects.toThrow(`No Main-Class in ${file}`);
  writeFileSync(file, await zip({ a: '' }));
  await expect(readJarMainClass(file)).rejects.toThrow(`No MANIFEST.MF in ${file}`);
});

// Two chunks of 3 bytes fill the limit of 6 exactly, which is not yet a cut. In the second case
// `abcd` leaves room for 2 bytes, so `ef` is kept, the output counts as cut, and `ijkl` adds
// nothing.
test.each([
  [['abc', 'def'], 'abcdef'],
  [['abcd', 'efgh', 'ijkl'], 'abcdef\n… [output truncated at 6 bytes]'],
])('the output %j is kept as %j', (chunks, kept) => {
  const output = boundedOutput(6);
  for (const chunk of chunks) output.append(Buffer.from(chunk));
  expect(output.value()).toBe(kept);
});

test('while a library is made again, another build that shares it is complete and waits for it', async () => {
  const [mark, other] = ['one', 'other'].map((name) => path.join(DATA_DIR, name));
  const file = path.join(LIBRARIES_DIR, 'shared');
  mkdirSync(LIBRARIES_DIR, { recursive: true });
  writeFileSync(file, 'damaged');
  for (const each of [mark!, other!]) await markStepDone(each, ['shared'], {});
  let isCheckDue = false;
  // Records that the cached result of an earlier verification was dropped, which must have
  // happened by the time the waiting launch goes on.
  getGames().invalidateVerificationCache = () => void (isCheckDue = true);
  let launch: Promise<unknown> | undefined;
  await redoStep(mark!, new Set(), async () => {
    expect(await isStepDone(other!)).toBe(true);
    // The promise is stored and not awaited here, because it is expected to last until this
    // callback has written the file.
    launch = untilMade([file]).then(() => [isCheckDue, readFileSync(file, 'utf8')]);
    // Leaves time for a wait that ends too early to read the file before the sound content is
    // there, which would fail the comparison below.
    await sleep(20);
    writeFileSync(file, 'sound');
  });
  expect(await launch).toEqual([true, 'sound']);
  expect(await isStepDone(other!)).toBe(true);
});

test('a step isn’t done as long as a power cut could empty what it made', async () => {
  const mark = path.join(DATA_DIR, 'unsafe');
  mkdirSync(LIBRARIES_DIR, { recursive: true });
  writeFileSync(path.join(LIBRARIES_DIR, 'made'), 'by a processor');
  // The file exists, but its flush fails with an I/O error, so the step must not be recorded as
  // done.
  await whenFlushFails('EIO', () => markStepDone(mark, ['made'], {}));
  expect(await isStepDone(mark)).toBe(false);
});

/** A shell script plays the part of Java. */
describe.skipIf(platformInfo.isWindows)('the patch of OptiFine', () => {
  const installerJarPath = path.join(DATA_DIR, 'optifine.jar');
  const java = path.join(DATA_DIR, 'java');
  const clientJar = path.join(VERSIONS_DIR, '1.20.1', '1.20.1.jar');
  const name = '1.20.1_HD_U_I6';
  const library = path.join(LIBRARIES_DIR, 'optifine/OptiFine', name, `OptiFine-${name}.jar`);
  beforeEach(async () => {
    rmSync(DATA_DIR, { recursive: true, force: true });
    mkdirSync(path.dirname(clientJar), { recursive: true });
    writeFileSync(clientJar, await zip({ a: 'game' }));
    writeFileSync(installerJarPath, await optifineInstaller());
  });

  // Runs the patch with the given script as Java and returns the progress messages in order. With
  // `force` left at true the patch runs even if an earlier one is recorded as done.
  async function patch(script: string, { force = true } = {}): Promise<string[]> {
    // The script is started directly as a program, so it needs the executable bit.
    writeFileSync(java, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    const info = (await detectOptifineInstaller(installerJarPath))!;
    const said: string[] = [];
    await patchOptifine(
      {
        instanceId: 'one',
        instanceDir: DATA_DIR,
        force,
        signal: new AbortController().signal,
        onProgress: ({ currentFile }) => void said.push(currentFile),
        beginChange: () => {},
      },
      { info, installerJarPath },
      java,
    );
    return said;
  }

  // "-cp", the installer and the class stand before the three files.
  const COPY = 'cp "$4" "$6"';

  // Exit code 0 isn't enough: the first script writes no jar and still fails. Error output is
  // preferred, and the other output is shown when there is none. The last script does write a
  // file, which is then rejected because it can't be read as a jar.
  test.each([
    ['exit 0', 'OptiFine patcher exited with code 0.\n'],
    ['echo broken >&2; exit 2', 'OptiFine patcher exited with code 2.\nbroken'],
    ['echo text; exit 1', 'OptiFine patcher exited with code 1.\ntext'],
    ['echo garbage > "$6"', 'OptiFine patch produced an unreadable jar: This is not a ZIP archive'],
  ])('that ends with %j fails, and leaves the library of before', async (script, error) => {
    // A successful patch comes first, so that there is a library which the failing one could harm.
    await patch(COPY);
    const before = readFileSync(library);
    await expect(patch(script)).rejects.toThrow(error);
    expect(readFileSync(library)).toEqual(before);
    expect(existsSync(`${library}.tmp`)).toBe(false);
  });

  test('is done once, and again when what it made may be gone or another’s', async () => {
    const saysOf = (script: string) => patch(script, { force: false });
    expect(await saysOf(COPY)).toEqual(['Patching OptiFine...', 'OptiFine installed']);
    const olderMark = path.join(VERSIONS_DIR, '1.20.1-optifine-HD_U_I6', '.optifine-done');
    const fake = await optifineInstaller({ isFake: true });
    // Each change alone must cause a new patch: the library is gone, the installer is a different
    // file, or the mark holds no details about what was made.
    for (const change of [
      () => rmSync(library),
      () => writeFileSync(installerJarPath, fake),
      () => writeFileSync(olderMark, '{}'),
    ]) {
      // This script would make a patch fail, so the single message shows that the program wasn't
      // started at all.
      expect(await saysOf('exit 1')).toEqual(['OptiFine already installed']);
      change();
      expect(await saysOf(COPY)).toContain('OptiFine installed');
    }
  });

  test('gets no options that the player has for other Java programs, but for his proxy', async () => {
    // The heap size and `-Da=b` must be dropped, while both proxy options stay, including the
    // quotes around the first. The script compares the variable and copies the jar only on a
    // match, so a difference makes the patch fail.
    vi.stubEnv('_JAVA_OPTIONS', '-Xmx9G "-Dhttps.proxyHost=proxy" -Dhttps.proxyPort=3128 -Da=b');
    await patch(
      `test "$_JAVA_OPTIONS" = '"-Dhttps.proxyHost=proxy" -Dhttps.proxyPort=3128' && ${COPY}`,
    );
    vi.unstubAllEnvs();
  });

  test('fails without the game’s jar', async () => {
    rmSync(clientJar);
    const error = 'Vanilla Minecraft 1.20.1 client jar is missing - cannot patch OptiFine';
    await expect(patch(COPY)).rejects.toThrow(error);
  });
});
