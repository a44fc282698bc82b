/*
 * Sends the requests that a page makes about an instance's files, and runs them against a real
 * temporary folder. Before a test, the hooks make a new folder, install a manager that knows a
 * single instance and register the handlers; afterwards they remove the folder. The tests call
 * `api` as a page would, then compare its answers with what lies on the disk and with what the
 * recording platform noted. The instance's own folder isn't made in advance, so a test that needs
 * it has to create it or write into it first.
 */
import {
  chmodSync,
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
import sharp from 'sharp';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { Api } from '../../../bridge/api.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { gamesThatRun } from '../../../tests/games.ts';
import { openWorld } from '../../../tests/open-world.ts';
import { openPage } from '../../../tests/page.ts';
import { zip } from '../../../tests/services/archives.ts';
import { StandIn } from '../../../tests/services/server.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { copyWorld } from '../../content/worlds/instance-worlds.ts';
import { withArrivalsLock } from '../../core/instance-lock.ts';
import { provideGames } from '../../core/registry.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { registerInstanceManager, type InstanceManager } from '../records/instance-manager.ts';
import { registerFileRequests } from './requests.ts';
import { screenshotUrl } from './screenshot-names.ts';
import { handleScreenshotScheme } from './screenshot-scheme.ts';

/**
 * These four are assigned anew before each test, so changes to `instance` or files left behind
 * don't reach the next one.
 */
let root: string;
let platform: RecordingPlatform;
let api: Api['instances'];
let instance: InstanceRecord;

beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'instance-files-'));
  // `inside` reads `root`, so the temporary folder has to be made before this line.
  instance = { id: 'one', directory: inside() } as InstanceRecord;
  const manager: Partial<InstanceManager> = {
    // An id other than 'one' gives null, which the handlers answer as a missing instance.
    getInstance: (id) => (id === 'one' ? instance : null),
  };
  registerInstanceManager(() => manager as InstanceManager);
  platform = new RecordingPlatform();
  api = openPage(platform).instances;
  registerFileRequests();
  handleScreenshotScheme();
});
// Without `force`, this throws if the folder is gone, so a test must leave `root` itself in place.
afterEach(() => rmSync(root, { recursive: true }));

const inside = (...names: string[]): string => path.join(root, 'one', ...names);

/**
 * The default content is one byte long, which the tests that expect `size: 1` rely on.
 */
function write(file: string, content: string | Buffer = 'x'): void {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, content);
}

/** Keeps backslashes in the paths, which some programs write into archives. */
async function zipOf(paths: string[]): Promise<Buffer> {
  // The archive is first made with forward slashes, and the backslashes are put back into the
  // finished bytes.
  const slashed = paths.map((each) => each.replaceAll('\\', '/'));
  const archive = await zip(Object.fromEntries(slashed.map((each) => [each, ''])));
  // Latin-1 maps each byte to one character and back, so the binary parts survive the detour
  // through a string. A path and its slashed form are equally long, so the offsets stored in the
  // archive still hold. A ZIP names an entry both beside its data and in the directory at its end,
  // hence `replaceAll`. Only ASCII names are found this way.
  const text = paths.reduce(
    (bytes, each, index) => bytes.replaceAll(slashed[index]!, each),
    archive.toString('latin1'),
  );
  return Buffer.from(text, 'latin1');
}

const names = (entries: { name: string }[]): string[] => entries.map(({ name }) => name);
const failed = (error: string) => ({ success: false, error });

describe('files', () => {
  test('are listed, shown, renamed and deleted', async () => {
    for (const name of ['b.txt', 'a.txt', 'config/x.toml']) write(inside(name));
    // Leads nowhere, yet is expected in the list, among the files.
    symlinkSync('nowhere', inside('broken'));
    // The type 'junction' matters on Windows only, where such a link needs no special rights. This
    // one leads to the folder above the instance.
    symlinkSync(root, inside('linked'), 'junction');
    // Folders come first, then files, each group by name. A link to a folder counts as a folder.
    expect(names(await api.listFiles('one'))).toEqual([
      'config',
      'linked',
      'a.txt',
      'b.txt',
      'broken',
    ]);
    // Listing follows the link out of the instance: the only entry in `root` is the folder 'one'.
    expect(names(await api.listFiles('one', 'linked'))).toEqual(['one']);
    // Must remove the link and not its target. The target holds the whole instance, so the steps
    // below would fail without it.
    expect(await api.deleteFile('one', 'linked')).toEqual({ success: true });
    expect(await api.listFiles('one', 'config')).toMatchObject([
      { name: 'x.toml', isDirectory: false, size: 1 },
    ]);
    // The new name is a bare name, and the file stays in its folder 'config'.
    expect(await api.renameFile('one', 'config/x.toml', 'ü 1.toml')).toEqual({ success: true });
    expect(await api.renameFile('one', 'a.txt', 'b.txt')).toEqual(failed('collision'));
    expect(await api.renameFile('one', 'a.txt', '../b')).toEqual(failed('invalid_name'));
    expect(await api.renameFile('one', '', 'b')).toEqual(failed('invalid_path'));
    expect(await api.deleteFile('one', 'config')).toEqual({ success: true });
    // A blank path is taken for the instance folder and has its own error, while '.' is refused as
    // a path.
    expect(await api.deleteFile('one', ' ')).toEqual(failed('cannot_delete_root'));
    expect(await api.deleteFile('one', '.')).toEqual(failed('invalid_path'));
    // The refused calls changed nothing: both text files are still there, and only 'linked' and
    // 'config' are gone.
    expect(readdirSync(inside()).sort()).toEqual(['a.txt', 'b.txt', 'broken']);

    await api.revealFile('one', 'a.txt');
    expect(platform.shell.shownItems).toEqual([inside('a.txt')]);
    // This folder doesn't exist yet, but is opened all the same. The file in the next call is
    // refused and adds nothing to `openedPaths`.
    await api.openDirectory('one', 'new/folder');
    expect(await api.openDirectory('one', 'a.txt')).toEqual(failed('invalid_path'));
    expect(platform.shell.openedPaths).toEqual([inside('new/folder')]);
  });

  test('are not put into a new folder when the instance’s own was renamed', async () => {
    // Marks the instance as played, though its folder was never made here. Without this date, a
    // missing folder is simply created, as the mod imports further down show.
    instance.lastPlayed = '2026-01-01T00:00:00.000Z';
    expect(await api.openDirectory('one', 'saves')).toEqual(failed('folder_missing'));
    expect(await api.importFiles('one', 'mods', [root])).toMatchObject({ imported: 0 });
    // The import creates its target with all parents, so a check that came too late would leave a
    // new folder here.
    expect(existsSync(inside())).toBe(false);
  });

  // A sibling, the parent, an absolute path, and one that climbs out only midway: 'a/../../other'
  // ends in `root`/other.
  test.each(['../other', '..', '/etc', 'a/../../other'])('at %s are out of reach', async (out) => {
    // The target really exists, so the refusals below can't come from a missing file.
    write(path.join(root, 'other/secret.txt'));
    mkdirSync(inside());
    expect(await api.listFiles('one', out)).toEqual([]);
    expect(await api.resolvePath('one', out)).toBeNull();
    const answers = [
      await api.openDirectory('one', out),
      await api.revealFile('one', out),
      await api.deleteFile('one', out),
      await api.renameFile('one', out, 'x'),
    ];
    // All four calls have to give the same error, whatever they would have done with the path.
    expect(answers).toEqual(Array.from(answers, () => failed('invalid_path')));
    expect(await api.importFiles('one', out, [root])).toEqual({
      imported: 0,
      errors: ['invalid_path'],
    });
    expect(existsSync(path.join(root, 'other/secret.txt'))).toBe(true);
  });

  test('are copied into the instance from elsewhere, and replace none that is there', async () => {
    const outside = path.join(root, 'from');
    for (const name of ['world.zip', '.minecraft/a', 'own.txt']) write(path.join(outside, name));
    // An empty folder has no file that would bring it along, so it shows whether folders are
    // copied for themselves.
    mkdirSync(path.join(outside, '.minecraft/empty'));
    write(inside('own.txt'));
    const sources = ['world.zip', '.minecraft'].map((name) => path.join(outside, name));
    expect(await api.importFiles('one', 'in', sources)).toEqual({ imported: 2, errors: [] });
    // Five sources and three errors leave two imported. Those two meet the copies from the first
    // call and get a number: 'world.zip' becomes 'world (1).zip', while '.minecraft' counts as a
    // name without an extension and gets it at the end.
    expect(await api.importFiles('one', 'in', [...sources, inside('own.txt'), '', root])).toEqual({
      imported: 2,
      errors: [
        `${inside('own.txt')}: source is inside the instance`,
        'empty source path',
        `${root}: source contains the instance`,
      ],
      renamed: ['world (1).zip', '.minecraft (1)'],
    });
    const imported = ['.minecraft', '.minecraft (1)', 'world (1).zip', 'world.zip'];
    expect(readdirSync(inside('in')).sort()).toEqual(imported);
    expect(readdirSync(inside('in/.minecraft (1)'))).toEqual(['a', 'empty']);
  });

  test('that are mods are passed over if they are there already, and numbered if they differ', async () => {
    const sources = ['a.jar', 'more'].map((name) => path.join(root, 'from', name));
    write(sources[0]!);
    write(path.join(sources[1]!, 'b.jar'));
    const expected = { imported: 2, errors: [] };
    expect(await api.importFiles('one', 'mods', sources)).toEqual(expected);
    // The second time, 'a.jar' has the same bytes as the one in place and is skipped, but still
    // counts as imported. A folder isn't compared, so 'more' is copied again under a new name.
    const again = { ...expected, renamed: ['more (1)'] };
    expect(await api.importFiles('one', 'mods', sources)).toEqual(again);
    // One changed byte makes it another mod with the same file name.
    write(sources[0]!, 'y');
    expect(await api.importFiles('one', 'mods', sources.slice(0, 1))).toMatchObject({
      renamed: ['a (1).jar'],
    });
  });

  test('that come from elsewhere keep their dates, but not a write protection', async () => {
    const source = path.join(root, 'a.jar');
    write(source);
    const date = new Date('2020-02-02T12:00:00Z');
    utimesSync(source, date, date);
    // Read-only for everyone. A plain copy would take this mode over, and the mod could then not
    // be overwritten.
    chmodSync(source, 0o444);
    expect(await api.importFiles('one', 'mods', [source])).toEqual({ imported: 1, errors: [] });
    const { mtime, mode } = statSync(inside('mods/a.jar'));
    // 0o200 is the owner's right to write, the one bit of the mode that matters here.
    expect([mtime, mode & 0o200]).toEqual([date, 0o200]);
  });
});

test.runIf(platformInfo.isLinux)('a world in use can’t be renamed or deleted', async () => {
  write(inside('saves/World/session.lock'));
  write(inside('saves/Other/session.lock'));
  const held = failed('instance_running');
  // The function given to `provideGames` reads this variable at each call, so assigning it later
  // ends the game.
  let running = ['one'];
  provideGames(() => gamesThatRun(() => running));
  // While the instance's own game runs, the folder of all worlds, a world, a file in it and
  // another world are all held.
  for (const place of ['saves', 'saves/World', 'saves/World/session.lock', 'saves/Other']) {
    expect(await api.deleteFile('one', place)).toEqual(held);
    expect(await api.renameFile('one', place, 'new')).toEqual(held);
  }

  // By a game of another instance that has the same worlds.
  running = [];
  // Holds the world open until `close` is called, while no game of this instance runs.
  const close = await openWorld(inside('saves/World'));
  // The folder above an open world is held too, since renaming it would move the world.
  expect(await api.renameFile('one', 'saves', 'new')).toEqual(held);
  expect(await api.deleteFile('one', 'saves/World')).toEqual(held);
  // Now only the open world is held, so its neighbour can go.
  expect(await api.deleteFile('one', 'saves/Other')).toEqual({ success: true });
  await close();
  // The world becomes 'saves/new', so the last call deletes a folder that still has a world in it.
  expect(await api.renameFile('one', 'saves/World', 'new')).toEqual({ success: true });
  expect(await api.deleteFile('one', 'saves')).toEqual({ success: true });
});

test('a copy of a world is complete although the original is deleted meanwhile', async () => {
  // With no game running, the deletion below isn't refused.
  provideGames(() => gamesThatRun(() => []));
  write(inside('saves/World/level.dat'));
  // Not awaited on purpose: the deletion has to be requested while the copy is still under way.
  const copying = copyWorld('one', 'World', 'one');
  expect(await api.deleteFile('one', 'saves/World')).toEqual({ success: true });
  expect(await copying).toEqual({ success: true, newFolderName: 'World (2)' });
  // The copy has its file, even though the deletion was answered first.
  expect(readdirSync(inside('saves/World (2)'))).toEqual(['level.dat']);
});

describe('a ZIP archive', () => {
  const texture = 'assets/minecraft/textures/a.png';

  // Each row has the expected folder and the names in the archive. A class file wins over a pack
  // with textures, and textures with 'pack.mcmeta' win over shaders. Shaders may lie one folder
  // deep, in any case and with backslashes, but not deeper, as the zipped world 'Island' shows.
  // Assets count only at the top, so 'Soft Textures/…' gives null.
  test.each([
    ['mods', ['mod_Old.class', 'pack.mcmeta', texture]],
    ['mods', ['aux.class']],
    ['resourcepacks', ['pack.mcmeta', texture, 'data/a/tags.json', 'shaders/a.fsh']],
    ['resourcepacks', [texture]],
    ['resourcepacks', ['pack.mcmeta', 'font/a.json']],
    ['shaderpacks', ['shaders/final.fsh']],
    ['shaderpacks', [String.raw`Sunny v2\Shaders\final.fsh`]],
    ['shaderpacks', ['shaders/final.fsh', texture]],
    [null, ['pack.mcmeta', 'data/a/tags.json']],
    [null, ['Island/level.dat', 'Island/datapacks/a/shaders/a.fsh']],
    [null, ['level.dat', 'data/map_0.dat']],
    [null, ['mods/a.jar', 'mods/b.jar']],
    [null, [`Soft Textures/${texture}`, 'Soft Textures/pack.mcmeta']],
  ])('belongs in %s with %j', async (folder, names) => {
    // The name is the same for each row, so the entries alone decide.
    const file = path.join(root, 'a.zip');
    write(file, await zipOf(names));
    expect(await api.folderForZip(file)).toBe(folder);
  });

  test('that is damaged is refused', async () => {
    write(path.join(root, 'a.zip'), 'half an archive');
    await expect(api.folderForZip(path.join(root, 'a.zip'))).rejects.toThrow('not a ZIP');
  });
});

test('files can be changed while content is being downloaded', async () => {
  write(inside('a.txt'));
  write(path.join(root, 'c.txt'));
  // Importing, renaming and deleting wait for the files lock. If that were the same as the lock
  // held here, the calls would wait for this function, which itself waits for them, and the test
  // would hang.
  await withArrivalsLock('one', async () => {
    expect(await api.renameFile('one', 'a.txt', 'b.txt')).toEqual({ success: true });
    expect(await api.deleteFile('one', 'b.txt')).toEqual({ success: true });
    // An empty path puts the copy directly into the instance folder.
    const imported = await api.importFiles('one', '', [path.join(root, 'c.txt')]);
    expect(imported).toEqual({ imported: 1, errors: [] });
  });
  expect(readdirSync(inside())).toEqual(['c.txt']);
});

describe('mods', () => {
  test('are switched by their name, never over another file', async () => {
    for (const name of ['jei-1.20_forge.jar.disabled', 'b.jar', 'b.jar.disabled', 'notes.txt']) {
      write(inside('mods', name));
    }
    write(inside('options.txt'));
    // 'notes.txt' is missing because it is no jar. The shown name drops both endings and turns '-'
    // and '_' into spaces, but keeps the dots of a version.
    expect(await api.listMods('one')).toMatchObject([
      { name: 'b', filename: 'b.jar', enabled: true },
      { name: 'b', filename: 'b.jar.disabled', enabled: false },
      { name: 'jei 1.20 forge', enabled: false, size: 1 },
    ]);
    expect(await api.toggleMod('one', 'jei-1.20_forge.jar.disabled')).toBe(true);
    // The two 'b' files block each other, the next path leads out of the folder, the empty name
    // means the folder itself, and the last file doesn't exist.
    for (const name of ['b.jar', 'b.jar.disabled', '../options.txt', '', 'none.jar']) {
      expect(await api.toggleMod('one', name)).toBe(false);
    }
    expect(await api.deleteMod('one', 'b.jar.disabled')).toBe(true);
    expect(await api.deleteMod('one', '../options.txt')).toBe(false);
    const left = ['b.jar', 'jei-1.20_forge.jar', 'notes.txt'];
    expect(readdirSync(inside('mods')).sort()).toEqual(left);
    expect(existsSync(inside('options.txt'))).toBe(true);
  });
});

describe('screenshots', () => {
  // Calls on a sharp object change it and return the same one. The resizing in the second test
  // therefore sticks to `picture` for whatever runs after it.
  const picture = sharp({ create: { width: 2, height: 1, channels: 3, background: 'red' } });
  const folder = (name: string): string => inside('screenshots', name);

  test('are listed, copied and saved, also with unusual characters in their names', async () => {
    const png = await picture.png().toBuffer();
    write(folder('Größe 世界 100%.PNG'), png);
    write(folder('old.jpg'), await picture.jpeg().toBuffer());
    // One byte that is no picture. The list goes by the ending, so it is still included.
    write(folder('broken.png'));
    write(folder('notes.txt'));
    // Has the ending of a picture but is a folder, and must be left out.
    mkdirSync(folder('folder.png'));
    // The times are seconds since 1970, so 'old.jpg' is newer than 'broken.png', and the PNG
    // written just now is the newest.
    utimesSync(folder('old.jpg'), 0, 2000);
    utimesSync(folder('broken.png'), 0, 1000);
    const listed = await api.listScreenshots('one');
    expect(names(listed)).toEqual(['Größe 世界 100%.PNG', 'old.jpg', 'broken.png']);
    const { url } = listed[0]!;
    // The name has spaces, a percent sign and letters beyond ASCII, so this works only if the
    // address is encoded and decoded alike.
    const answer = await platform.windows.request(url);
    expect(answer).toMatchObject({ status: 200, headers: { 'content-type': 'image/png' } });

    expect(await api.copyScreenshot('one', 'old.jpg')).toEqual({ success: true });
    const copied = await sharp(platform.shell.clipboard as Buffer).metadata();
    // The source was a JPEG, so it was converted on its way to the clipboard.
    expect(copied).toMatchObject({ format: 'png', width: 2 });
    expect(await api.copyScreenshot('one', 'broken.png')).toEqual(failed('read_failed'));
    expect(await api.copyScreenshot('one', '../a.png')).toEqual(failed('invalid_path'));

    // No answer is queued for the dialog yet, which counts as the player closing it.
    expect(await api.saveScreenshotAs('one', 'old.jpg')).toEqual({
      success: false,
      canceled: true,
    });
    platform.dialogs.saveAnswers.push(path.join(root, 'saved.png'));
    expect(await api.saveScreenshotAs('one', 'Größe 世界 100%.PNG')).toEqual({ success: true });
    // Saving copies the bytes as they are and doesn't encode the picture again.
    expect(readFileSync(path.join(root, 'saved.png')).equals(png)).toBe(true);
  });

  test('are scaled down for thumbnails, or shown as they are if they can’t be', async () => {
    const large = picture.resize(1600, 900);
    const png = await large.png().toBuffer();
    // A WebP picture, a PNG without its last 100 bytes and a file that is no picture: all have to
    // arrive byte for byte.
    const whole = {
      'large.webp': await large.webp().toBuffer(),
      'cut off.png': png.subarray(0, -100),
      'unknown.png': Buffer.from('x'),
    };
    write(folder('large.png'), png);
    const { body } = await platform.windows.request(`${screenshotUrl('one', 'large.png')}?small&1`);
    // Half of 1600 by 900, so the proportions are kept.
    expect(await sharp(body as Buffer).metadata()).toMatchObject({ width: 800, height: 450 });
    for (const [name, bytes] of Object.entries(whole)) {
      write(folder(name), bytes);
      const answer = await platform.windows.request(`${screenshotUrl('one', name)}?small&1`);
      // The name is the message of the check, which tells the three cases apart when one fails.
      expect(bytes.equals(answer.body as Buffer), name).toBe(true);
    }
  });
});

test('icons come from the web, up to a size', async () => {
  const service = await new StandIn('icons').start();
  try {
    // Begins with the signature of a GIF; the rest is no valid picture.
    const gif = Buffer.from('GIF89a-more-bytes');
    service.get('/icon', gif);
    service.get('/large', Buffer.alloc(6_000_000));
    const icon = await api.fetchIconBytes(`${service.url}/icon`);
    expect(Buffer.from(icon!.bytes)).toEqual(gif);
    expect(await api.fetchIconBytes(`${service.url}/large`)).toBeNull();
    // An address that isn't on the web gives null and doesn't throw.
    expect(await api.fetchIconBytes('file:///etc/passwd')).toBeNull();
  } finally {
    // Also stops the server when an expectation above fails.
    await service.stop();
  }
});
