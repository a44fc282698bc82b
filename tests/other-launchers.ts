/*
 * Lays out the folders of several other launchers on disk, for tests of importing from them. A
 * folder starts as a plain map from relative path to content: gameFolder and mmcInstance return
 * such maps, inFolder moves one below a subfolder, and writeFiles puts the result on disk. Mods
 * come from one shared catalogue, which keeps the files it has made. The official launcher's
 * folder also needs running services, since its version documents are fetched from them.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { hashFile } from '../main/base/files/hash.ts';
import { listFilesRecursive } from '../main/base/files/walk.ts';
import { writeLevelDat } from './nbt.ts';
import type { Services } from './services/all.ts';
import { Catalogue, curseforgeId } from './services/catalogue/catalogue.ts';
import { TINY_PICTURE } from './tiny-picture.ts';

/** Folders as other launchers leave them, each with what can be imported and what can't. */

type Files = Record<string, string | Buffer | object>;

const catalogue = new Catalogue();

/** Objects are written as JSON. */
export function writeFiles(folder: string, files: Files): void {
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(folder, name);
    mkdirSync(path.dirname(file), { recursive: true });
    // A Buffer is an object too, so without this check JSON.stringify would turn a mod or a
    // level.dat into text.
    const isText = typeof content === 'string' || Buffer.isBuffer(content);
    writeFileSync(file, isText ? content : JSON.stringify(content));
  }
}

/** The hashes of all files below a folder, to see later whether any has changed. */
export async function hashesOf(folder: string): Promise<Record<string, string>> {
  const files = (await listFilesRecursive(folder)).sort();
  const hashes = files.map(async (file) => {
    const { sha1 } = await hashFile(path.join(folder, file), ['sha1']);
    return [file, sha1] as const;
  });
  return Object.fromEntries(await Promise.all(hashes));
}

export async function gameFolder(world: string): Promise<Files> {
  const lanterns = await catalogue.file(catalogue.release('lanterns-everywhere', '2.0.0'));
  return {
    [`saves/${world}/level.dat`]: writeLevelDat({ LevelName: world }),
    [`saves/${world}/session.lock`]: '☃',
    [`mods/${lanterns.filename}`]: lanterns.bytes,
    'options.txt': 'fov:0.5\n',
    'logs/latest.log': 'a long story',
  };
}

/** Writes the official launcher's folder, which Tarnwick's previous major version used too. */
export async function writeOfficialLauncher(root: string, services: Services): Promise<void> {
  const read = async (url: string): Promise<object> => (await fetch(url)).json() as Promise<object>;
  const fabric = 'fabric-loader-0.15.3-1.20.4';
  const loader = `${services.fabricMeta.url}/fabric/v2/versions/loader`;
  const forge = {
    id: '1.20.1-forge-0.0.1',
    inheritsFrom: '1.20.1',
    libraries: [{ name: 'net.minecraftforge:forge:1.20.1-0.0.1' }],
  };
  // The spread comes first, so that the two fields below it replace those of the fetched document.
  // All its other fields stay, although it also names 1.20.4 as its parent.
  const client = {
    ...(await read(`${services.mojang.url}/v1/packages/1.20.4.json`)),
    id: 'Harbour Client',
    inheritsFrom: '1.20.4',
  };
  // The id forms both the folder and the filename, so it must be present: the client above goes to
  // "versions/Harbour Client/Harbour Client.json".
  const ofVersion = (version: { id?: string }): Files => ({
    [`versions/${version.id}/${version.id}.json`]: version,
  });
  // The profiles differ in what can be resolved. "newest" asks for "latest-release" instead of a
  // fixed version. "home" points at a Java that isn't written here and gives a width without a
  // height. "harbour" has a game folder relative to the root, while "broken" gives the same folder
  // as an absolute path. "gone" wants 1.0, for which no version document is written. The last
  // three have no lastUsed.
  writeFiles(root, {
    ...(await gameFolder('Home')),
    ...ofVersion(await read(`${services.mojang.url}/v1/packages/1.20.4.json`)),
    ...ofVersion(await read(`${loader}/1.20.4/0.15.3/profile/json`)),
    ...ofVersion(forge),
    ...ofVersion(client),
    'tarnwick/tarnwick.json': {},
    'harbour/saves/Harbour/level.dat': writeLevelDat({ LevelName: 'Harbour' }),
    'harbour/assets/stray.txt': '',
    'launcher_profiles.json': {
      profiles: {
        newest: { name: '', lastVersionId: 'latest-release', lastUsed: '2026-01-05T10:00:00.000Z' },
        home: {
          name: 'Lantern Home',
          lastVersionId: fabric,
          lastUsed: '2026-01-04T10:00:00.000Z',
          icon: 'Furnace',
          javaArgs: '-Xmx3G -XX:+UseG1GC',
          javaDir: path.join(root, 'runtime/gone/bin/java'),
          resolution: { width: 1280 },
        },
        plain: { name: 'Plain', lastVersionId: '1.20.4', lastUsed: '2026-01-03T10:00:00.000Z' },
        harbour: {
          name: 'Harbour',
          lastVersionId: 'Harbour Client',
          gameDir: 'harbour',
          javaDir: process.execPath,
        },
        broken: { name: 'Old Forge', lastVersionId: forge.id, gameDir: path.join(root, 'harbour') },
        gone: { name: 'Gone', lastVersionId: '1.0' },
      },
    },
  });
}

export const MMC_FABRIC_PACK = {
  formatVersion: 1,
  components: [
    { uid: 'org.lwjgl3', version: '3.3.1', dependencyOnly: true },
    { uid: 'net.minecraft', version: '1.20.4' },
    { uid: 'net.fabricmc.fabric-loader', version: '0.15.3' },
  ],
};

/** The folder of an instance of MultiMC or Prism Launcher. */
export async function mmcInstance(name: string, pack: object = MMC_FABRIC_PACK): Promise<Files> {
  const game = Object.entries(await gameFolder(name));
  // The two files that describe the instance stay at the top, and only the game's files move below
  // ".minecraft". Quotes in the name are escaped because the value is itself quoted: The "Lantern"
  // Pack becomes name="The \"Lantern\" Pack". The last Java argument is quoted since it holds a
  // space.
  return {
    'instance.cfg': [
      '[General]',
      `name="${name.replaceAll('"', '\\"')}"`,
      'iconKey=lantern',
      'OverrideJavaArgs=true',
      'JvmArgs=-Xmx2048m -Xms512m "-Dplace=My Files"',
    ].join('\r\n'),
    'mmc-pack.json': pack,
    ...Object.fromEntries(game.map(([file, content]) => [`.minecraft/${file}`, content])),
  };
}

/**
 * Changes only the keys, so "mods/a.jar" in "Instances/Rails" becomes
 * "Instances/Rails/mods/a.jar", and the result can be spread into a larger map.
 */
export function inFolder(folder: string, files: Files): Files {
  return Object.fromEntries(
    Object.entries(files).map(([name, content]) => [`${folder}/${name}`, content]),
  );
}

/**
 * The instances must lie in "games", because InstanceDir names it, and the icon's filename must
 * match the iconKey that mmcInstance writes. Beside a whole Fabric instance there are one for game
 * version 9.9.9, one with LiteLoader, and one with settings but no mmc-pack.json.
 */
export async function writePrismLauncher(root: string): Promise<void> {
  const components = (...all: object[]) => ({ formatVersion: 1, components: all });
  writeFiles(root, {
    'prismlauncher.cfg': '[General]\nInstanceDir=games\n',
    'icons/lantern.png': TINY_PICTURE,
    ...inFolder('games/Lanterns', await mmcInstance('The "Lantern" Pack')),
    ...inFolder(
      'games/future',
      await mmcInstance('Future', components({ uid: 'net.minecraft', version: '9.9.9' })),
    ),
    ...inFolder(
      'games/lite',
      await mmcInstance(
        'Lite',
        components(
          { uid: 'net.minecraft', version: '1.12.2' },
          { uid: 'com.mumfrey.liteloader', version: '1' },
        ),
      ),
    ),
    'games/damaged/instance.cfg': 'name=Damaged',
  });
}

export async function writeCurseforgeApp(root: string): Promise<void> {
  const file = await catalogue.file(catalogue.release('railwright', '4.7.1'));
  const other = await catalogue.file(catalogue.release('chainwork', '3.1.1-forge'));
  // The list of add-ons and the mods folder disagree. The railwright file is listed with an
  // upper-case name on disk, but lies there with ".disabled" added; chainwork lies there unlisted;
  // "Gone" is listed without a file. One dependency uses addonId, the other modId. Of the other
  // two instances, one has a number as its game version and one a loader named "rift-1".
  writeFiles(root, {
    ...inFolder('Instances/Rails', {
      'minecraftinstance.json': {
        name: 'Rails',
        gameVersion: '1.20.1',
        baseModLoader: { name: 'forge-47.2.0', forgeVersion: '47.2.0' },
        allocatedMemory: 6144,
        installedAddons: [
          {
            addonID: curseforgeId('railwright'),
            name: 'railwright (old name)',
            installedFile: {
              id: curseforgeId('railwright', '4.7.1'),
              fileName: file.filename,
              fileNameOnDisk: file.filename.toUpperCase(),
              hashes: [{ type: 1, value: file.sha1 }],
              fileFingerprint: file.fingerprint,
              fileLength: file.bytes.length,
              releaseType: 2,
              dependencies: [
                { addonId: 7, relationType: 3 },
                { modId: 8, relationType: 4 },
              ],
            },
          },
          { addonID: 9, name: 'Gone', installedFile: { fileName: 'gone.jar' } },
        ],
      },
      [`mods/${file.filename}.disabled`]: file.bytes,
      [`mods/${other.filename}`]: other.bytes,
      'logs/latest.log': '',
    }),
    'Instances/Damaged/minecraftinstance.json': { gameVersion: 1.2 },
    'Instances/Odd/minecraftinstance.json': {
      gameVersion: '1.20.1',
      baseModLoader: { name: 'rift-1' },
    },
  });
}

/** Leaves the app's database open, as the running app does, and returns it. */
export function writeModrinthApp(root: string, files: Files): DatabaseSync {
  // Comes before the database is opened, because it creates the folders and SQLite makes none.
  // Only "lanterns" gets files; the other five instances are just rows, among them one still
  // installing, one quarantined and one without a content set. The tables must not exist yet, or
  // creating them fails.
  writeFiles(root, inFolder('profiles/lanterns', files));
  const database = new DatabaseSync(path.join(root, 'app.db'));
  // In WAL mode, the newest changes lie in a second file beside the database.
  database.exec(`
    PRAGMA journal_mode = WAL;
    CREATE TABLE instances (
      id TEXT, path TEXT, install_stage TEXT, name TEXT, icon_path TEXT, applied_content_set_id TEXT
    );
    CREATE TABLE instance_content_sets (
      id TEXT, game_version TEXT, loader TEXT, loader_version TEXT
    );
    CREATE TABLE instance_quarantines (instance_id TEXT);
    INSERT INTO instance_content_sets VALUES
      ('s1', '1.20.4', 'Fabric', '0.15.3'), ('s2', '1.12.2', 'liteloader', '1'),
      ('s3', '1.20.1', 'forge', '1.20.1-47.2.0');
    INSERT INTO instances VALUES
      ('1', 'lanterns', 'installed', 'Lanterns', NULL, 's1'),
      ('2', 'half', 'installing', 'Half', NULL, 's1'),
      ('3', 'ill', 'installed', 'Ill', NULL, 's1'),
      ('4', 'lite', 'pack_installed', 'Lite', NULL, 's2'),
      ('5', 'empty', 'installed', 'Empty', NULL, NULL),
      ('6', 'rails', 'installed', 'Rails', NULL, 's3');
    INSERT INTO instance_quarantines VALUES ('3');
  `);
  // SQLite moves the changes from the second file into the database when the last connection
  // closes, so the caller keeps this one open while testing and closes it afterwards.
  return database;
}
