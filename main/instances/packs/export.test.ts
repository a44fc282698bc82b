import {
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { appendFile } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { ContentItem, ContentType } from '../../../bridge/records/content.ts';
import { Installations } from '../../../tests/installations.ts';
import { TINY_PICTURE_URL } from '../../../tests/tiny-picture.ts';
import { until } from '../../../tests/until.ts';
import { readAllZipEntries, readZipEntry } from '../../base/files/zip-read.ts';
import { fetchBytes } from '../../base/network/fetch-with-retry.ts';
import { getContentManager } from '../../content/manager/content-manager.ts';
import type { TarnpackManifest } from '../../content/packs/tarnpack-manifest.ts';
import { getCurseforgeClient } from '../../content/platforms/curseforge-client.ts';
import { getModrinthClient } from '../../content/platforms/modrinth-client.ts';
import { getApiResponseCache } from '../../content/platforms/response-cache.ts';
import { withFilesLock } from '../../core/instance-lock.ts';
import { DATA_DIR, INSTANCES_DIR } from '../../core/paths.ts';
import { appSettings } from '../../core/settings.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { getPlatform } from '../../platform/current.ts';
import type { RecordingPlatform } from '../../platform/recording.ts';
import { exportBlockReason } from './export-tree.ts';

const PACK = path.join(DATA_DIR, '..', 'mine.tarnpack');

let installations: Installations;
let services: Installations['services'];
let api: Installations['api'];
let id: string;

beforeAll(async () => {
  installations = await Installations.start();
  ({ services, api } = installations);
  appSettings.curseforgeApiKey = services.curseforge.apiKey;
});
afterAll(() => services.stop());
beforeEach(() => installations.reset());

/**
 * Reads "id" on each call, so the same helper points into the imported instance once a test has
 * changed it.
 */
const inInstance = (...names: string[]) => path.join(INSTANCES_DIR, id, ...names);
/**
 * Holds only what has to survive an export and import. Sorting by path makes two lists comparable
 * even if the content was added in a different order.
 */
const contentNow = () =>
  getContentManager()
    .getManifest(id)
    .content.map(({ filePath, enabled, projectId, versionId, fileHash }) => {
      return { filePath, enabled, projectId, versionId, sha1: fileHash.sha1 };
    })
    .sort((a, b) => a.filePath.localeCompare(b.filePath));

function write(file: string, text: string): void {
  mkdirSync(path.dirname(inInstance(file)), { recursive: true });
  writeFileSync(inInstance(file), text);
}

async function create(gameType: string): Promise<void> {
  const { versions } = await getVersionCache().getModdedManifest(gameType);
  const entry = versions.find(({ type }) => type === 'release')!;
  id = await installations.create('Mine', entry);
  // Files may only be added or exported once the installation has ended; until then
  // exportBlockReason reports "install_incomplete".
  await installations.ended(id);
}

async function add(query: string, contentType: ContentType = 'mod'): Promise<void> {
  const [project] = (await getModrinthClient().search({ type: contentType, query })).hits;
  const [version] = await getModrinthClient().getVersions(project!.id);
  // Without dependencies an instance holds exactly the mods that the test names, so files can be
  // counted.
  const options = { contentType, installDependencies: false };
  const content = getContentManager();
  expect(await content.installContent(id, version!, project!, options)).toMatchObject({
    success: true,
  });
}

async function exportChosen(selectedPaths?: string[], target = PACK) {
  const { candidates } = await api.instances.exportTarnpackPreview(id);
  // Only the top folders are taken. A ticked folder brings all that it holds, even entries that
  // the preview leaves unticked.
  const chosen = candidates.filter(({ defaultChecked }) => defaultChecked).map((each) => each.path);
  // The answer to the save dialog must be queued before the export asks for it.
  (getPlatform() as RecordingPlatform).dialogs.saveAnswers.push(target);
  // The spaces around the name show that the manifest gets it trimmed.
  const options = {
    name: ' My pack ',
    selectedPaths: selectedPaths ?? chosen,
    icon: TINY_PICTURE_URL,
  };
  return api.instances.exportTarnpack(id, options);
}

it.each(['fabric', 'ornithe'])('a %s instance survives export and import', async (gameType) => {
  await create(gameType);
  for (const mod of ['chainwork', 'lanterns', 'almanac']) await add(mod);
  await add('golden hour', 'shader');
  const content = getContentManager();
  const [chainwork, lanterns] = content.getManifest(id).content;
  // A mod that is turned off must come back turned off, which the comparison of "enabled" at the
  // end shows.
  await content.toggleContent(id, chainwork!);
  // The content no longer fits the recorded hash, so this mod has to travel as an override and not
  // as a pointer.
  writeFileSync(inInstance(lanterns!.filePath), 'changed by hand');
  for (const file of ['config/deep/er/a.toml', 'saves/World/level.dat', 'logs/latest.log']) {
    write(file, file);
  }
  write('options.txt', 'mine');
  const record = installations.instances.getInstance(id)!;
  // The edited mod is left out here because its recorded hash no longer describes it; its text is
  // compared separately below.
  const before = contentNow().filter(({ filePath }) => filePath !== lanterns!.filePath);

  expect(await exportChosen()).toEqual({ success: true, path: PACK, skipped: [] });
  const manifest = JSON.parse(
    (await readZipEntry(PACK, 'tarnpack.json'))!.toString(),
  ) as TarnpackManifest;
  expect(manifest).toMatchObject({ name: 'My pack', icon: { kind: 'file', value: 'icon.png' } });
  // Two of the three mods and the shader. The edited mod is missing, as the pack holds the file
  // itself.
  expect(manifest.files).toHaveLength(3);
  expect(manifest.files[0]).toMatchObject({ downloads: [expect.stringContaining('/data/')] });

  await installations.reset();
  expect(await api.installation.previewModpackFile(PACK)).toMatchObject({
    format: 'tarnpack',
    loader: { name: gameType },
    fallbackIconUrl: TINY_PICTURE_URL,
  });
  id = (await api.installation.importFromFile({ filePath: PACK, instanceName: 'Again' }))
    .instanceId;
  await installations.ended(id);
  const { versionId, loaderVersion, minecraftVersion } = record;
  const same = { gameType, versionId, loaderVersion, minecraftVersion, installComplete: true };
  expect(installations.instances.getInstance(id)).toMatchObject({ ...same, name: 'Again' });
  expect(contentNow()).toEqual(before);
  expect(readFileSync(inInstance(lanterns!.filePath), 'utf8')).toBe('changed by hand');
  expect(readFileSync(inInstance('config/deep/er/a.toml'), 'utf8')).toBe('config/deep/er/a.toml');
  // Worlds are not ticked at first, logs are never offered, and "options.txt" lies beside the
  // folders, so none of them may arrive.
  expect(['saves', 'logs', 'options.txt'].filter((name) => existsSync(inInstance(name)))).toEqual(
    [],
  );
});

it('a pack holds a file that its author has replaced, and only names one that he took back', async () => {
  await create('fabric');
  await add('chainwork');
  await add('almanac');
  const before = contentNow();
  // The list is sorted by path, so "gone" is almanac and "replaced" is chainwork.
  const [gone, replaced] = await Promise.all(
    before.map(async ({ versionId }) => {
      const answer = await fetch(`${services.modrinth.url}/v2/version/${versionId}`);
      return (await answer.json()) as { files: object[] };
    }),
  );
  const changeVersions = () => {
    getApiResponseCache().clear();
    // The answer lacks the first version, as if it had been taken back, and gives the second one
    // files with other hashes. The cache is emptied first, or an earlier answer would hide this.
    services.modrinth.trouble('/v2/versions', { body: [{ ...replaced, files: gone!.files }] });
  };
  changeVersions();
  expect(await exportChosen()).toMatchObject({ success: true, skipped: [] });
  // Only the replaced mod is in the pack as a jar. The one that was taken back is merely named,
  // with its usual address.
  expect(
    [...(await readAllZipEntries(PACK)).keys()].filter((name) => name.endsWith('.jar')),
  ).toEqual([expect.stringContaining('overrides/mods/chainwork')]);
  await installations.reset();
  changeVersions();
  id = (await api.installation.importFromFile({ filePath: PACK })).instanceId;
  await installations.ended(id);
  // One jar came out of the overrides and not through a pointer, so the content is reconciled
  // before it is compared.
  await getContentManager().reconcileInstalling(id);
  expect(contentNow()).toEqual(before);
});

it('only what was chosen is exported, and missing files are named', async () => {
  await create('fabric');
  await add('chainwork');
  const [{ filePath } = { filePath: '' }] = getContentManager().getManifest(id).content;
  // The file goes but its record stays, which is the case that pointTo reports as "missing".
  rmSync(inInstance(filePath));
  write('saves/One/level.dat', 'one');
  write('saves/One/session.lock', 'locked');
  write('saves/Two/level.dat', 'two');
  const { candidates } = await api.instances.exportTarnpackPreview(id);
  // The 12 bytes are "one", "locked" and "two", 3 + 6 + 3. The preview thus counts the lock file,
  // although the export leaves it out.
  expect(candidates.map(({ path: name, size }) => [name, size])).toEqual([
    ['mods', 0],
    ['saves', 12],
  ]);
  // Players keep large parts of a world on another drive.
  write('elsewhere/r.0.0.mca', 'years of work');
  symlinkSync(inInstance('elsewhere'), inInstance('saves/One/region'));
  // Together with the link above this makes a loop: One, region, back, and One again.
  symlinkSync(inInstance('saves'), inInstance('elsewhere/back'));
  // The last three are not offered by the preview. They must neither fail the export nor add
  // files.
  const selected = ['mods', 'saves/One', '../..', 'logs', 'options.txt'];
  expect(await exportChosen(selected)).toEqual({ success: true, path: PACK, skipped: [filePath] });
  expect(await readZipEntry(PACK, 'overrides/saves/One/level.dat')).toBeDefined();
  expect(await readZipEntry(PACK, 'overrides/saves/One/region/r.0.0.mca')).toBeDefined();
  // The walk reaches One a second time through the links and stops there, since that folder is
  // already on the way down.
  const again = 'overrides/saves/One/region/back/One/level.dat';
  expect(await readZipEntry(PACK, again)).toBeUndefined();
  expect(await readZipEntry(PACK, 'overrides/saves/One/session.lock')).toBeUndefined();
  expect(await readZipEntry(PACK, 'overrides/saves/Two/level.dat')).toBeUndefined();
});

it('linked folders can be exported, too, but only those of the game are chosen at first', async () => {
  await create('fabric');
  for (const folder of ['mods', 'config', 'notes']) {
    // The real folders lie under "logs", which is never offered, so they show up only through
    // their links.
    write(`logs/${folder}/file`, folder);
    rmSync(inInstance(folder), { recursive: true, force: true });
    symlinkSync(inInstance('logs', folder), inInstance(folder), 'junction');
  }
  // This link leads to a folder that holds the instance itself. Following it would pack all
  // instances, so it must be missing from the candidates.
  symlinkSync(INSTANCES_DIR, inInstance('all'), 'junction');
  const { candidates } = await api.instances.exportTarnpackPreview(id);
  expect(candidates.map(({ path: name, defaultChecked }) => [name, defaultChecked])).toEqual([
    ['config', true],
    ['mods', true],
    ['notes', false],
  ]);
  expect(await exportChosen()).toMatchObject({ success: true });
  expect(await readZipEntry(PACK, 'overrides/mods/file')).toEqual(Buffer.from('mods'));
  expect(await readZipEntry(PACK, 'overrides/config/file')).toBeDefined();
});

it('worlds, their copies and data of private servers are not exported unless chosen', async () => {
  await create('fabric');
  // Two names have capitals because the list of private folders is compared in lower case.
  const own = ['saves', 'Backups', 'replay_recordings', 'XaeroWaypoints', '.bobby'];
  for (const folder of [...own, 'schematics', 'config/litematica']) write(`${folder}/file`, 'x');
  // The file's path only begins like the private folder "config/litematica". Paths are compared
  // whole, so it stays ticked.
  write('config/litematica.json', '{}');
  const { candidates } = await api.instances.exportTarnpackPreview(id);
  const unticked = candidates.filter(({ defaultChecked }) => !defaultChecked);
  expect(unticked.map((each) => each.path).sort()).toEqual(own.sort());
  expect(candidates.map((each) => each.path)).toContain('schematics');
  const settings = candidates.find((each) => each.path === 'config')!.children!;
  expect(settings.map((each) => [each.path, each.defaultChecked])).toEqual([
    ['config/litematica', false],
    ['config/litematica.json', true],
  ]);
});

it('no pack holds how the player signs in', async () => {
  await create('fabric');
  const secrets = [
    '_IAS_ACCOUNTS_DO_NOT_SEND_TO_ANYONE/accounts_v1.do_not_send_to_anyone',
    'profilekeys/0123.json',
    'config/IAS.json',
    'config/oauth/profiles.json',
    'config/accountsX/accounts.json',
    'config/opsec-accounts.json',
    'essential/microsoft_accounts.json',
    'meteor-client/accounts.nbt',
    'LiquidBounce/accounts.json',
  ];
  for (const file of secrets) write(file, 'secret');
  // The last file has a harmless place in "logs", but the link "shared" below makes it
  // "shared/config/ias.json", which counts as a sign-in at any depth.
  for (const file of ['config/a.toml', 'essential/config.toml', 'logs/game/config/ias.json']) {
    write(file, 'open');
  }
  // Links give the secrets other paths. "settings/IAS.json" and "config/keys/0123.json" look
  // harmless and are only recognized by the real folder behind the link.
  symlinkSync(inInstance('config'), inInstance('settings'), 'junction');
  symlinkSync(inInstance('profilekeys'), inInstance('config/keys'), 'junction');
  symlinkSync(inInstance('logs/game'), inInstance('shared'), 'junction');

  const { candidates } = await api.instances.exportTarnpackPreview(id);
  const entries = candidates.flatMap(({ children = [] }) => children);
  const files = entries.filter(({ kind }) => kind === 'file').map((entry) => entry.path);
  // "a.toml" appears twice, since the link "settings" is offered beside the folder that it leads
  // to.
  expect(files).toEqual(['config/a.toml', 'essential/config.toml', 'settings/a.toml']);

  // Selects once by whole folder and once by single entry, because listFiles handles the two in
  // different branches. The second list even names the secret files themselves.
  const whole = [...secrets, 'settings/', 'shared/'].map((file) => file.split('/')[0]!);
  const single = [...entries.map((entry) => entry.path), ...secrets];
  for (const selected of [whole, single]) {
    expect(await exportChosen(selected)).toMatchObject({ success: true });
    const packed = [...(await readAllZipEntries(PACK)).keys()].sort();
    expect(packed.filter((name) => name.startsWith('overrides/'))).toEqual(
      files.map((file) => `overrides/${file}`),
    );
  }
});

it('files can be changed while an export waits for Modrinth, and the pack holds the whole change', async () => {
  await create('fabric');
  await add('chainwork');
  // With a cached answer the export would not ask Modrinth and never wait.
  getApiResponseCache().clear();
  const answer = Promise.withResolvers<void>();
  services.modrinth.trouble('/', { until: answer.promise });
  // Requests made while adding the mod are forgotten, so the one awaited below belongs to the
  // export.
  services.modrinth.requests.length = 0;
  write('saves/World/r.0.0.mca', '');
  const exporting = exportChosen(['mods', 'saves']);
  await until(() => expect(services.modrinth.requests).toHaveLength(1));
  const steps = 200;
  // The answer is released only while the lock is held, so the export resumes and has to wait for
  // the files. If it held the lock during its request, both sides would wait for each other.
  await withFilesLock(id, async () => {
    answer.resolve();
    // An export that didn't wait would read the file long before the last step.
    for (let i = 0; i < steps; i++) await appendFile(inInstance('saves/World/r.0.0.mca'), '.');
  });
  expect(await exporting).toMatchObject({ success: true });
  // One byte per step: 200 bytes mean that the export read the file after the last change.
  expect(await readZipEntry(PACK, 'overrides/saves/World/r.0.0.mca')).toHaveLength(steps);
});

// Windows is skipped because such files can't be created there: a colon is forbidden in names, and
// "aux" and "con" are reserved with any extension.
it.skipIf(process.platform === 'win32')('no pack has names that other systems refuse', async () => {
  await create('fabric');
  await add('chainwork');
  const target = path.join(DATA_DIR, '..', 'unwritten.tarnpack');
  for (const file of ['config/12:30.txt', 'config/aux.json']) {
    write(file, '');
    const refusal = { success: false, error: file, code: 'FILE_NAME' };
    expect(await exportChosen(undefined, target)).toMatchObject(refusal);
    // Only the first refused name is reported, so this file must go before the next one is tried.
    rmSync(inInstance(file));
  }
  // Also what the pack would only point to.
  const [{ filePath }] = getContentManager().getManifest(id).content as [ContentItem];
  // Reconciling records the new name, so the mod is still a pointer and is checked by its path in
  // the pack.
  renameSync(inInstance(filePath), inInstance('mods/con.jar'));
  await getContentManager().reconcileInstalling(id);
  expect(await exportChosen(undefined, target)).toMatchObject({ error: 'mods/con.jar' });
  // A target of its own is used here, as other tests leave a file at PACK.
  expect(existsSync(target)).toBe(false);
});

it('an export names the mods that others must fetch from CurseForge’s own pages', async () => {
  await create('forge');
  const [project] = (await getCurseforgeClient().search({ query: 'gilded compass' })).hits;
  const [version] = await getCurseforgeClient().getVersions(project!.id);
  const { filename } = version!.files[0]!;
  const address = `${services.curseforge.url}/files/${version!.id}/${encodeURIComponent(filename)}`;
  mkdirSync(inInstance('mods'), { recursive: true });
  writeFileSync(inInstance('mods', filename), await fetchBytes(address));
  await getContentManager().reconcileInstalling(id);
  expect(await exportChosen()).toMatchObject({ success: true, withheld: ['Gilded Compass'] });
  expect(await readZipEntry(PACK, `overrides/mods/${filename}`)).toBeUndefined();

  renameSync(inInstance('mods', filename), inInstance('mods', `${filename}.disabled`));
  await getContentManager().reconcileInstalling(id);
  expect(await exportChosen()).not.toHaveProperty('withheld');

  // CurseForge has only the original of a file that the player has edited.
  writeFileSync(inInstance('mods', `${filename}.disabled`), 'mine');
  expect(await exportChosen()).toMatchObject({ success: true });
  // Nothing was reconciled after the edit, so the recorded hash is still that of the original and
  // the file is copied into the overrides.
  expect(await readZipEntry(PACK, `overrides/mods/${filename}.disabled`)).toBeDefined();
});

it('some instances can not be exported', async () => {
  await create('fabric');
  const reasonFor = async (instanceId: string) =>
    (await api.instances.exportTarnpackPreview(instanceId)).reason;
  expect(await reasonFor('gone')).toBe('not_found');
  expect(await reasonFor('latest-release')).toBe('default_instance');
  installations.instances.updateInstance(id, { installComplete: false });
  expect(await reasonFor(id)).toBe('install_incomplete');
  expect(await exportChosen()).toMatchObject({ error: 'install_incomplete' });
  installations.instances.updateInstance(id, { installComplete: true });
  // Drops the loader's version from a copy of the record. The copy is not stored, so the function
  // is called directly with it.
  const { loaderVersion, ...ofUnknownBuild } = installations.instances.getInstance(id)!;
  expect(loaderVersion).toBeDefined();
  expect(exportBlockReason(ofUnknownBuild)).toBe('unsupported_loader');
  // A plain file stands where the target needs a folder, so writing the pack fails. The system's
  // error code differs between platforms, hence the loose pattern.
  write('no folder', '');
  const code = expect.stringMatching(/^E[A-Z]+$/);
  expect(await exportChosen([], inInstance('no folder', 'mine.tarnpack'))).toMatchObject({ code });
  // This call goes past exportChosen, so no answer is queued for the save dialog, which counts as
  // canceled.
  const unanswered = { name: 'x', selectedPaths: [] };
  expect(await api.instances.exportTarnpack(id, unanswered)).toMatchObject({ error: 'canceled' });
});
