/*
 * Runs the installer against real archives and a real folder. A local server hands out the
 * archive, the installer downloads, unpacks and moves it into a temporary folder that is new for
 * each test, and the tests then read the disk. They check that a failed installation leaves the
 * old runtime alone, that refused links become copies, and how the result is laid out on macOS.
 */
import fs, {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { create } from 'tar';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { hashOf, tarGz, type Entries } from '../../../tests/services/archives.ts';
import { StandIn } from '../../../tests/services/server.ts';
import type { DiscoPackage } from './disco-client.ts';
import { DiscoInstaller } from './disco-installer.ts';
import { RuntimeFolders } from './runtime-folders.ts';

const GAMMA = 'java-runtime-gamma';

let service: StandIn;
let root: string;
beforeAll(async () => void (service = await new StandIn('archives').start()));
afterAll(() => service.stop());
beforeEach(() => void (root = mkdtempSync(path.join(tmpdir(), 'disco-'))));
afterEach(() => rmSync(root, { recursive: true }));

/**
 * Takes files to pack, or an archive that is packed already. Size and hash are computed from the
 * very bytes that the server sends, so the download passes its checks and a failure comes from a
 * later step.
 */
function install(files: Entries | Buffer, os: 'linux' | 'osx' = 'linux') {
  const archive = Buffer.isBuffer(files) ? files : tarGz(files);
  service.get('/jdk.tar.gz', archive);
  const pkg: DiscoPackage = {
    provider: 'temurin',
    majorVersion: 17,
    javaVersion: '17.0.10+7',
    distributionVersion: '17.0.10.7',
    packageType: 'jre',
    archiveType: 'tar.gz',
    filename: 'jdk.tar.gz',
    size: archive.length,
    directDownloadUri: `${service.url}/jdk.tar.gz`,
    checksum: hashOf(archive, 'sha256'),
    checksumType: 'sha256',
    checksumSource: 'vendor',
  };
  const folders = new RuntimeFolders(root, { os, arch: 'x64', version: '' });
  return new DiscoInstaller(folders).install(GAMMA, pkg);
}

// Each archive has one fault. The first holds a proper `jdk/bin/java`, so only the second name can
// make it fail. In the second, `lib` is a file and then has to be a folder: the tar reader merely
// warns about that, and the installer must turn the warning into an error. In the last, Java's
// home `a/b/c/d/e` is five folders deep, while the search stops at four.
test.each<[string, Entries, string | RegExp]>([
  ['leads out of its folder', { 'jdk/bin/java': '', 'jdk/../../x': '' }, /unsafe traversal/],
  ['holds a file that can’t be written', { 'bin/java': '', lib: '', 'lib/modules': '' }, /lib/],
  ['holds no Java', { 'jdk/bin/javac': '' }, 'No Java runtime found inside jdk.tar.gz'],
  ['holds Java too deep', { 'a/b/c/d/e/bin/java': '' }, 'No Java runtime found inside jdk.tar.gz'],
])('an archive that %s leaves the runtime as it was', async (_, entries, error) => {
  const old = path.join(root, GAMMA, 'linux', GAMMA, 'release');
  mkdirSync(path.dirname(old), { recursive: true });
  writeFileSync(old, 'old');
  expect(await install(entries)).toEqual({
    success: false,
    error: typeof error === 'string' ? error : expect.stringMatching(error),
  });
  // Nothing may lie beside the old runtime, neither a manifest nor a second copy.
  expect(readdirSync(path.join(root, GAMMA, 'linux'))).toEqual([GAMMA]);
  expect(readFileSync(old, 'utf8')).toBe('old');
  // The installer clears its work folder for this runtime after failures too; the shared parent
  // stays.
  expect(readdirSync(path.join(root, '.staging'))).toEqual([]);
});

// Windows usually lets only privileged accounts create links, so the source folder can't be relied
// on there.
test.skipIf(process.platform === 'win32')('links are copied where a drive knows none', async () => {
  const source = path.join(root, 'source');
  mkdirSync(path.join(source, 'bin'), { recursive: true });
  writeFileSync(path.join(source, 'bin/java'), 'java');
  symlinkSync('../bin/java', path.join(source, 'bin/link'));
  const archive = await buffer(create({ gzip: true, cwd: source }, ['bin']));
  // Imitates a drive without links. The installer tells a refused link by `syscall`, then reads
  // the link's text from `path` and its place from `dest`, so the error needs all three. From
  // `bin/link`, the text `../bin/java` leads to `bin/java`, which is copied.
  const refuse = vi.spyOn(fs, 'symlink').mockImplementation(((
    text: string,
    dest: string,
    done: (error: Error) => void,
  ) => {
    const refusal = Object.assign(new Error('EPERM'), { code: 'EPERM', syscall: 'symlink' });
    done(Object.assign(refusal, { path: text, dest }));
  }) as unknown as typeof fs.symlink);
  try {
    expect(await install(archive)).toEqual({ success: true });
  } finally {
    // Without this, a failed expectation would leave the false `symlink` in place for the tests
    // that follow.
    refuse.mockRestore();
  }
  const link = path.join(root, GAMMA, 'linux', GAMMA, 'bin/link');
  expect(readFileSync(link, 'utf8')).toBe('java');
});

test('on macOS the runtime lies where the game vendor puts it', async () => {
  // The search finds `jdk` as the home, because `Contents/Home/bin/java` lies in it. That folder
  // is then renamed to `jre.bundle`.
  expect(await install({ 'jdk/Contents/Home/bin/java': 'java' }, 'osx')).toEqual({ success: true });
  const folder = path.join(root, GAMMA, 'mac-os');
  const java = 'jre.bundle/Contents/Home/bin/java';
  expect(readFileSync(path.join(folder, GAMMA, java), 'utf8')).toBe('java');
  // The manifest is written after the renaming, so its paths begin with `jre.bundle` and not with
  // the archive's `jdk`.
  expect(readFileSync(path.join(folder, `${GAMMA}.sha1`), 'utf8')).toContain(`${java} /#// `);
});
