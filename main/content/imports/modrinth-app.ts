/*
 * Lists the profiles of a Modrinth App installation and imports one of them as a new instance.
 * Both ways begin by finding the folder that holds the app's database, then read the rows and the
 * data folder under which the profiles lie. The list also shows profiles that can't be imported,
 * each with a reason, whereas an import stops with an error. Nothing is kept between the two: an
 * import gets only the folder and the item's id, and reads the database again.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import {
  GAME_TYPE_BY_PACK_LOADER,
  hasVersionSource,
  type GameType,
} from '../../../bridge/game-types.ts';
import type { ImportItem, ImportReason } from '../../../bridge/records/launcher-import.ts';
import { createLogger } from '../../base/log.ts';
import { modrinthAppDir } from '../../core/other-launchers.ts';
import { getInstances } from '../../core/registry.ts';
import { forgeLoaderVersion } from '../../gamefiles/versions/forge-builds.ts';
import { withoutGameVersion } from '../../gamefiles/versions/loader-build.ts';
import { keepForModrinthImport } from './game-folder-copy.ts';
import { copyIntoInstance, identifyCopiedContent } from './import-game-files.ts';
import { imageFileToDataUrl } from './import-icon.ts';
import { describeItems, listedItem, type ImportSource } from './import-source.ts';
import { buildImportVersionEntry } from './import-version.ts';
import { countMods } from './mmc-folder.ts';
import {
  MODRINTH_DATABASE,
  readModrinthAppRows,
  type ModrinthAppRow,
} from './modrinth-app-database.ts';

const log = createLogger('Instance/Import/Modrinth');

/**
 * Any other stage, even an empty one, is listed as 'not-installed'.
 */
const INSTALLED = new Set(['installed', 'pack_installed']);

export const MODRINTH_APP: ImportSource = {
  getDefaultPath: modrinthAppDir,

  async list(folder) {
    const root = findRoot(folder);
    if (!root) throw new Error('Could not find a Modrinth App installation in this folder');
    const { dataDir, rows } = await readModrinthAppRows(root);
    // The folder name serves as the key, and `run` looks the profile up by it.
    const sources = rows.map((row) => [row.path, row] as const);
    return describeItems(sources, (row) => describe(row, dataDir));
  },

  async run(folder, itemId, { name, onStep }) {
    const root = findRoot(folder);
    if (!root) throw new Error('Could not find a Modrinth App installation');
    // Gives an empty list if the profile has gone since it was listed.
    const { dataDir, rows } = await readModrinthAppRows(root, itemId);
    const [row] = rows;
    if (!row) throw new Error('Profile not found in the Modrinth database');
    if (row.quarantined) throw new Error('The Modrinth App marked this instance as broken');
    const mcVersion = row.gameVersion.trim();
    if (!mcVersion) throw new Error('Profile has no Minecraft version');
    const gameType = gameTypeOf(row);
    if (!gameType) throw new Error('Profile uses an unsupported modloader');
    const source = profileDir(row, dataDir);
    // The player may have moved the profiles to a drive that isn't connected.
    if (!existsSync(source)) {
      // The annotation makes the compiler reject a code that isn't an ImportReason; the error
      // carries it beside the message.
      const code: ImportReason = 'unreadable';
      throw Object.assign(new Error(`Profile has no folder: ${source}`), { code });
    }

    onStep({ phase: 'version' });
    // The app may put the game's version in front of the loader's: "1.20.1-47.2.0".
    const raw = row.loaderVersion.trim();
    const loaderVersion =
      gameType === 'forge' ? forgeLoaderVersion(raw) : withoutGameVersion(raw, mcVersion);
    // The version entry and the icon are awaited while the argument is being built, so if either
    // fails, no instance has been made yet. A blank name falls back to the profile's name, then to
    // its folder's.
    const instance = await getInstances().createInstance({
      name: name.trim() || row.name.trim() || row.path,
      versionEntry: await buildImportVersionEntry({ gameType, mcVersion, loaderVersion }),
      icon: await imageFileToDataUrl(row.iconPath),
    });
    await copyIntoInstance(instance, { source, keep: keepForModrinthImport, onStep });
    onStep({ phase: 'finalizing' });
    // Has to follow the copying, since it works on the files that are now in the instance.
    await identifyCopiedContent(instance, { launcher: 'Modrinth', log });
    log.info(`Imported Modrinth profile "${row.path}" as instance ${instance.id}`);
    return instance.id;
  },
};

function findRoot(folder: string): string | undefined {
  // The player may pick the app's folder or the one above it. The picked folder is tried first.
  const places = [folder, path.join(folder, 'ModrinthApp')];
  return places.find((place) => existsSync(path.join(place, MODRINTH_DATABASE)));
}

async function describe(row: ModrinthAppRow, dataDir: string): Promise<ImportItem> {
  // An unknown loader is shown as vanilla just to fill the field; the reason 'unknown-loader'
  // marks it, unless an earlier reason applies.
  return listedItem({
    id: row.path,
    name: row.name.trim() || row.path,
    gameType: gameTypeOf(row) ?? 'vanilla',
    minecraftVersion: row.gameVersion.trim(),
    modCount: await countMods(profileDir(row, dataDir)),
    icon: await imageFileToDataUrl(row.iconPath),
    reason: whyNot(row),
  });
}

/**
 * The first reason that applies is the one shown: a quarantined profile without a game version
 * gives 'quarantined'.
 */
function whyNot(row: ModrinthAppRow): ImportReason | undefined {
  if (row.quarantined) return 'quarantined';
  if (!INSTALLED.has(row.installStage)) return 'not-installed';
  if (!row.gameVersion.trim()) return 'no-version';
  return gameTypeOf(row) ? undefined : 'unknown-loader';
}

/** Undefined for a loader that is unknown or can't be installed. */
function gameTypeOf({ loader }: ModrinthAppRow): GameType | undefined {
  // Case and outer spaces don't count, so " Fabric " is looked up as "fabric". Vanilla is no pack
  // loader and is matched by itself.
  const name = loader.trim().toLowerCase();
  const gameType = name === 'vanilla' ? 'vanilla' : GAME_TYPE_BY_PACK_LOADER.get(name);
  return gameType && hasVersionSource(gameType) ? gameType : undefined;
}

function profileDir(row: ModrinthAppRow, dataDir: string): string {
  // The join relies on the database reader, which drops rows whose path fails `isPlainName`.
  return path.join(dataDir, 'profiles', row.path);
}
