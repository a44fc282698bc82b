import { isContentPlatform } from '../../../bridge/content-platforms.ts';
import { hasVersionSource, type GameType } from '../../../bridge/game-types.ts';
import type { ContentPlatform, ContentType, FileHashes } from '../../../bridge/records/content.ts';
import type { InstanceResolution, LauncherVisibility } from '../../../bridge/records/instances.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { assertSafeArchivePath } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';
import { keepTuningArgs } from '../imports/jvm-arguments.ts';
import { packFileState, readPackDocument, type PackFileState } from './pack-document.ts';

const log = createLogger('Install/Modpack');

/** Every pack of this launcher has this file in its root folder. */
export const TARNPACK_MANIFEST = 'tarnpack.json';
/** The folder in the archive whose files are copied into the instance. */
export const TARNPACK_OVERRIDES = 'overrides';

export interface TarnpackManifest {
  formatVersion: 1;
  game: 'minecraft';
  name: string;
  /** The pack's own version. */
  version?: string;
  author?: string;
  /** ISO 8601. */
  createdAt: string;
  launcherVersion: string;
  minecraft: {
    gameType: GameType;
    minecraftVersion: string;
    loaderVersion?: string;
    modLoaders?: string[];
  };
  icon?: PackIcon;
  settings?: TarnpackSettings;
  files: TarnpackFile[];
}

/** The value is a path in the archive, a web address or a built-in icon's name. */
export interface PackIcon {
  kind: 'file' | 'url' | 'builtin';
  value: string;
}

/** Settings for the new instance. Packs that this launcher exports have none. */
export interface TarnpackSettings {
  /** MB. */
  memoryMax?: number;
  jvmArgs?: string[];
  /** Always ignored: these arguments could send the player's token to other servers. */
  gameArgs?: string[];
  resolution?: InstanceResolution;
  javaComponent?: string;
  launcherVisibility?: LauncherVisibility;
}

/** A file that isn't in the archive: installing the pack downloads it from its platform. */
export interface TarnpackFile {
  path: string;
  enabled: boolean;
  contentType: ContentType;
  source: ContentPlatform;
  projectId: string;
  versionId: string;
  hashes: FileHashes & { sha1: string };
  size: number;
  downloads?: string[];
}

/**
 * Types of files that may be downloaded for a pack. Worlds must be in its archive: CurseForge offers
 * worlds, but none that the player has built or changed.
 */
const CONTENT_TYPES: readonly unknown[] = ['mod', 'resourcepack', 'shader', 'datapack'];

/** Reads what a pack says of itself, without unpacking it. */
export async function readTarnpackManifest(file: string): Promise<TarnpackManifest> {
  const manifest = await readPackDocument(file, TARNPACK_MANIFEST);
  if (!manifest) throw new Error(`Invalid tarnpack: missing ${TARNPACK_MANIFEST}`);
  validateTarnpackManifest(manifest);
  return manifest;
}

/** Fails if the manifest can't be used. Deletes invalid icon names and dangerous arguments. */
export function validateTarnpackManifest(manifest: object): asserts manifest is TarnpackManifest {
  const { formatVersion, game, name, minecraft, files } = manifest as Partial<TarnpackManifest>;
  if (formatVersion !== 1) {
    throw new Error(`Unsupported tarnpack format version: ${String(formatVersion)}`);
  }
  if (game !== 'minecraft') throw new Error(`Unsupported game: ${String(game)}`);
  if (!isFilledText(name)) throw new Error('Invalid tarnpack: missing name');
  if (!isJsonObject(minecraft)) throw new Error('Invalid tarnpack: missing minecraft section');
  const { minecraftVersion, gameType } = minecraft;
  if (!isFilledText(minecraftVersion)) {
    throw new Error('Invalid tarnpack: missing minecraft version');
  }
  if (typeof gameType !== 'string' || !hasVersionSource(gameType)) {
    throw new Error(`Unsupported tarnpack loader: ${String(gameType)}`);
  }
  if (!Array.isArray(files)) throw new Error('Invalid tarnpack: files must be an array');
  files.forEach(validateFile);
  validateIcon(manifest as TarnpackManifest);
  validateSettings(manifest as TarnpackManifest);
}

export function tarnpackFileState({ path, enabled }: TarnpackFile): PackFileState {
  return packFileState(path, { enabled });
}

function validateFile(file: TarnpackFile): void {
  const { path, source, contentType, projectId, versionId, hashes } = file;
  assertSafeArchivePath(String(path));
  if (typeof file.enabled !== 'boolean') file.enabled = true;
  if (!isContentPlatform(source)) throw new Error(`Invalid tarnpack file source: ${source}`);
  if (!CONTENT_TYPES.includes(contentType)) {
    throw new Error(`Invalid tarnpack file content type: ${contentType}`);
  }
  if (!projectId || !versionId) throw new Error(`Invalid tarnpack file ids for ${path}`);
  if (!hashes?.sha1) throw new Error(`Invalid tarnpack file hashes for ${path}`);
}

function validateIcon(manifest: TarnpackManifest): void {
  const { icon } = manifest;
  if (icon?.kind === 'file') assertSafeArchivePath(icon.value);
  if (icon?.kind === 'builtin' && !/^[\w-]+$/.test(icon.value)) delete manifest.icon;
}

function validateSettings({ settings }: TarnpackManifest): void {
  if (settings?.jvmArgs) settings.jvmArgs = keepTuningArgs(settings.jvmArgs);
  if (!settings?.gameArgs) return;
  log.warn('Left out game arguments of a pack:', settings.gameArgs);
  delete settings.gameArgs;
}

function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
