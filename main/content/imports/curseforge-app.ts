/*
 * Lists the instances of the CurseForge app and imports one of them. Both tasks find the instances
 * folder under the given root, read the instance's description file and derive the loader from it.
 * Listing reports a problem as part of the item, while an import throws. An import checks
 * everything it needs before it creates the instance, then copies the files, writes the manifest
 * from the app's records and finally identifies the copied content; each of these steps builds on
 * the one before.
 */
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type { GameType } from '../../../bridge/game-types.ts';
import type { ImportItem } from '../../../bridge/records/launcher-import.ts';
import { within } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { isPlainName } from '../../base/files/names.ts';
import { createLogger } from '../../base/log.ts';
import { curseforgeAppDir } from '../../core/other-launchers.ts';
import { getInstances } from '../../core/registry.ts';
import { withoutGameVersion } from '../../gamefiles/versions/loader-build.ts';
import { fetchIconBytes } from '../icons/icon-bytes.ts';
import { toDataUrl } from '../icons/image-format.ts';
import { writeCurseforgeAppManifest, type CurseforgeAddon } from './curseforge-app-manifest.ts';
import { keepForCurseforgeImport } from './game-folder-copy.ts';
import { copyIntoInstance, identifyCopiedContent, PATIENCE_MS } from './import-game-files.ts';
import { imageFileToDataUrl, MAX_ICON_BYTES } from './import-icon.ts';
import { describeItems, listedItem, unreadableItem, type ImportSource } from './import-source.ts';
import { buildImportVersionEntry } from './import-version.ts';
import { firstWithInstances, listInstanceFolders } from './instance-folders.ts';

const log = createLogger('Instance/Import/Curseforge');

const DESCRIPTION = 'minecraftinstance.json';

/** The fields of "minecraftinstance.json" that an import reads. */
interface CurseforgeInstance {
  name?: string;
  gameVersion?: string;
  baseModLoader?: { name?: string; forgeVersion?: string } | null;
  installedAddons?: CurseforgeAddon[] | null;
  profileImagePath?: string | null;
  /** MiB. */
  allocatedMemory?: number | null;
  installedModpack?: { thumbnailUrl?: string | null } | null;
}

/**
 * `loaderVersion` is left out for vanilla.
 */
export interface CurseforgeLoader {
  gameType: GameType;
  loaderVersion?: string;
}

export const CURSEFORGE_APP: ImportSource = {
  getDefaultPath: curseforgeAppDir,

  async list(root) {
    const instancesDir = await findInstancesDir(root);
    const folders = await listInstanceFolders(instancesDir, DESCRIPTION);
    const sources = folders.map((folder) => [folder, path.join(instancesDir, folder)] as const);
    return describeItems(sources, describe);
  },

  async run(root, folder, { name, onStep }) {
    const source = path.join(await findInstancesDir(root), folder);
    // `folder` becomes part of a path, so nothing is read unless it is a plain name. Any other
    // value ends in the same error as an unreadable description.
    const description = isPlainName(folder) ? await readDescription(source) : undefined;
    // This check and the two below come before `createInstance`, so an import that they stop
    // leaves no instance behind.
    if (!description) throw new Error(`Could not read ${DESCRIPTION}`);
    const mcVersion = description.gameVersion?.trim();
    if (!mcVersion) throw new Error('Instance has no Minecraft version');
    const loader = loaderOf(description);
    if (!loader) throw new Error('Instance uses an unsupported modloader');

    onStep({ phase: 'version' });
    const { allocatedMemory } = description;
    // Blank names are passed over: if the given name is "  ", the description's name is used, and
    // failing that the folder's. The modpack's picture is fetched only when the instance has no
    // usable picture of its own. A memory size that is null, 0 or negative leaves `memoryMax`
    // unset.
    const instance = await getInstances().createInstance({
      name: name.trim() || description.name?.trim() || folder,
      versionEntry: await buildImportVersionEntry({ ...loader, mcVersion }),
      icon: (await readPicture(source, description)) ?? (await fetchPicture(description)),
      ...(allocatedMemory && allocatedMemory > 0 && { memoryMax: allocatedMemory }),
    });
    // This must finish before the manifest is written, because an add-on is only recorded if its
    // file is found in the new instance.
    await copyIntoInstance(instance, { source, keep: keepForCurseforgeImport, onStep });
    onStep({ phase: 'finalizing' });
    // The function is async, so even a TypeError from a malformed record arrives here as a
    // rejection. It costs the instance its manifest, but the import goes on.
    await writeCurseforgeAppManifest(instance, description.installedAddons ?? []).catch(
      (error: unknown) => log.warn(`What "${folder}" says of its content makes no sense:`, error),
    );
    // Finds mods that the player added by hand, and the descriptions and icons that the app lacks.
    await identifyCopiedContent(instance, { launcher: 'CurseForge', log });
    log.info(`Imported CurseForge instance "${folder}" as instance ${instance.id}`);
    return instance.id;
  },
};

/** Undefined for an unknown loader. */
export function curseforgeAppLoader(
  { name, forgeVersion }: NonNullable<CurseforgeInstance['baseModLoader']>,
  gameVersion: string,
): CurseforgeLoader | undefined {
  // "forge-47.2.0" gives the loader "forge" and the version "47.2.0". A name that doesn't match,
  // or is missing, gives an empty array, so `loader` is undefined and the function returns early.
  const [, loader, version = ''] = /^(neoforge|forge|fabric|quilt)-(.*)$/i.exec(name ?? '') ?? [];
  const gameType = loader?.toLowerCase() as GameType | undefined;
  if (!gameType) return undefined;
  // Only Forge uses the separate version field. If that is missing or blank, the version comes
  // from the name, as it does for the other loaders.
  const told = gameType === 'forge' ? forgeVersion?.trim() : undefined;
  return { gameType, loaderVersion: told || withoutGameVersion(version, gameVersion) };
}

function loaderOf(instance: CurseforgeInstance): CurseforgeLoader | undefined {
  const { baseModLoader, installedAddons, gameVersion = '' } = instance;
  // An instance that names no loader counts as vanilla only if it has no add-ons. With even one
  // add-on the result is undefined, which `run` refuses and `describe` lists as 'unknown-loader'.
  if (baseModLoader?.name) return curseforgeAppLoader(baseModLoader, gameVersion.trim());
  return installedAddons?.length ? undefined : { gameType: 'vanilla' };
}

async function describe(instanceDir: string): Promise<ImportItem> {
  const id = path.basename(instanceDir);
  const description = await readDescription(instanceDir);
  if (!description) return unreadableItem(id);
  const minecraftVersion = description.gameVersion?.trim() ?? '';
  const loader = loaderOf(description);
  // For an unknown loader, 'vanilla' merely fills the field, and `reason` tells the truth. A
  // missing game version is reported first, even if the loader is unknown as well.
  return listedItem({
    id,
    name: description.name?.trim() || id,
    gameType: loader?.gameType ?? 'vanilla',
    minecraftVersion,
    modCount: description.installedAddons?.length ?? 0,
    icon: await readPicture(instanceDir, description),
    reason: !minecraftVersion ? 'no-version' : loader ? undefined : 'unknown-loader',
  });
}

function findInstancesDir(root: string): Promise<string> {
  return firstWithInstances(root, ['Instances', 'minecraft/Instances'], DESCRIPTION);
}

async function readDescription(instanceDir: string): Promise<CurseforgeInstance | undefined> {
  try {
    // A missing file or broken JSON throws and is logged. JSON that parses but isn't an object
    // gives undefined without a log entry.
    const description: unknown = JSON.parse(
      await readFile(path.join(instanceDir, DESCRIPTION), 'utf8'),
    );
    return isJsonObject(description) ? description : undefined;
  } catch (error) {
    log.warn(`No usable instance in ${instanceDir}:`, errorMessage(error));
    return undefined;
  }
}

async function readPicture(
  instanceDir: string,
  { profileImagePath }: CurseforgeInstance,
): Promise<string | undefined> {
  // A relative path starts at the instance's folder, and an absolute one is used as it stands.
  return imageFileToDataUrl(
    profileImagePath ? path.resolve(instanceDir, profileImagePath) : undefined,
  );
}

/** The picture of the modpack from which the instance was made. */
async function fetchPicture({ installedModpack }: CurseforgeInstance): Promise<string | undefined> {
  // The wait is limited, so that a slow server can't hold up the import for the sake of an icon. A
  // picture above the size limit is dropped, not scaled down.
  const picture = await within(PATIENCE_MS, fetchIconBytes(installedModpack?.thumbnailUrl));
  if (!picture || picture.bytes.length > MAX_ICON_BYTES) return undefined;
  return toDataUrl(picture.mimeType, picture.bytes);
}
