import { isDefaultInstance } from '../../bridge/default-instances.ts';
import {
  contentLoadersFor,
  contentTypeOf,
  getGameType,
  takesContent,
  withLoadersInCommon,
  type GameType,
} from '../../bridge/game-types.ts';
import type { ContentType, ProjectVersion } from '../../bridge/records/content.ts';
import type { InstanceRecord } from '../../bridge/records/instances.ts';
import { compareVersionStrings } from '../../bridge/version-compare.ts';
import { gameVersionOf } from '../library/instances/instances-store.svelte.ts';
import { m } from '../messages/messages.ts';
import { isRelease, releasesOf } from './project/version-range.ts';

/** What content fits which instance. Loaders are compared in lower case. */

/** What a new instance made for a project starts with. */
export interface NewInstanceDefaults {
  minecraftVersion?: string;
  loader: GameType;
}

/** The fields of a project's version that decide whether it fits an instance. */
interface FittingVersion {
  gameVersions: readonly string[];
  loaders: readonly string[];
}

/** Which loader a new instance gets when a project runs on several. */
const LOADER_PREFERENCE = ['fabric', 'quilt', 'neoforge', 'forge'] as const;

/** The loaders whose mods an instance takes, its own first. */
export function instanceLoaders({
  modLoaders,
  gameType,
  minecraftVersion,
}: Pick<InstanceRecord, 'modLoaders' | 'gameType' | 'minecraftVersion'>): string[] {
  const own = modLoaders?.length
    ? lowerCase(modLoaders)
    : contentLoadersFor(gameType, { forInstall: true });
  return own.length > 0 ? withLoadersInCommon(own, minecraftVersion) : [gameType];
}

/** Checks only the type of content. A version can be a data pack although its project is a mod. */
export function takesVersion(
  instance: InstanceRecord,
  type: ContentType,
  version: Pick<FittingVersion, 'loaders'>,
): boolean {
  return takesContent(instance, contentTypeOf({ type }, version));
}

/**
 * Only mods depend on the loader, and a mod that is also a data pack runs on any. A world also fits
 * newer versions of the game, which convert it, but not older ones, which would damage it.
 */
function versionFitsInstance(
  version: FittingVersion,
  type: ContentType,
  instance: InstanceRecord,
): boolean {
  if (!takesVersion(instance, type, version)) return false;
  const gameVersion = gameVersionOf(instance);
  if (type === 'world') {
    const { gameVersions } = version;
    const isOlder = (id: string) => compareVersionStrings(id, gameVersion) <= 0;
    return gameVersions.length === 0 || gameVersions.some(isOlder);
  }
  if (!version.gameVersions.includes(gameVersion)) return false;
  return type !== 'mod' || hasLoader(version, ['datapack', ...instanceLoaders(instance)]);
}

export function instanceCompatibility(
  instance: InstanceRecord,
  type: ContentType,
  versions: readonly FittingVersion[],
): { compatible: true } | { compatible: false; reason: string } {
  if (type === 'modpack') {
    return { compatible: false, reason: m.install_target_modpack() };
  }
  const fits = versions.some((version) => versionFitsInstance(version, type, instance));
  if (fits) return { compatible: true };
  return { compatible: false, reason: incompatibilityReason(type, instance, versions) };
}

/** Call this only if none of the versions fits. */
export function incompatibilityReason(
  type: ContentType,
  instance: InstanceRecord,
  versions: readonly FittingVersion[],
): string {
  if (versions.length === 0) return m.versions_none_available();
  const gameVersion = gameVersionOf(instance);
  const taken = versions.filter((version) => takesVersion(instance, type, version));
  if (taken.length > 0 && !taken.some(({ gameVersions }) => gameVersions.includes(gameVersion))) {
    return m.install_target_no_release({ version: gameVersion });
  }
  if (type !== 'mod') return m.install_target_not_compatible();
  return instance.gameType === 'vanilla' ? m.install_target_needs_loader() : otherLoader(instance);
}

/** Returns the text that says why mods for another loader don't run in an instance. */
export function otherLoader({ gameType }: Pick<InstanceRecord, 'gameType'>): string {
  return m.install_target_other_loader({ loader: loaderDisplayName(gameType) });
}

export function unsupportedText(
  instance: Pick<InstanceRecord, 'type' | 'gameType' | 'modpackInfo'>,
  type: 'mod' | 'shader',
): { title: string; body: string } {
  const title = type === 'shader' ? m.shaders_not_supported() : m.mods_not_supported();
  if (instance.gameType !== 'vanilla') return { title, body: otherLoader(instance) };
  // Built-in instances and those of a modpack can't be given a loader.
  if (!isDefaultInstance(instance) && !instance.modpackInfo) {
    return { title, body: m.mods_not_supported_own_desc() };
  }
  const body = type === 'shader' ? m.shaders_not_supported_desc() : m.mods_not_supported_desc();
  return { title, body };
}

/** Whether an item is for another game version or loader. Empty lists count as fitting. */
export function contentMismatch(
  instance: InstanceRecord,
  type: ContentType,
  gameVersions: readonly string[] = [],
  loaders: readonly string[] = [],
): { type: 'gameVersion' | 'loader' } | undefined {
  // It is unknown which game version and loader a custom client is based on.
  if (instance.gameType === 'custom') return undefined;
  if (gameVersions.length > 0 && !gameVersions.includes(gameVersionOf(instance))) {
    return { type: 'gameVersion' };
  }
  if (type !== 'mod' || loaders.length === 0) return undefined;
  // LiteLoader may run on Forge: then mods for Forge fit too.
  if (instance.gameType === 'liteloader') return undefined;
  const fits = hasLoader({ loaders }, ['datapack', ...instanceLoaders(instance)]);
  return fits ? undefined : { type: 'loader' };
}

function preferRelease<Version extends Pick<ProjectVersion, 'releaseType'>>(
  versions: readonly Version[],
  test: (version: Version) => boolean,
): Version | undefined {
  const passing = versions.filter(test);
  return passing.find(({ releaseType }) => releaseType === 'release') ?? passing[0];
}

/** Expects the newest version first. Returns undefined if none fits. */
export function pickBestVersion(
  versions: readonly ProjectVersion[],
  type: ContentType,
  instance: InstanceRecord,
): ProjectVersion | undefined {
  const fitting = versions.filter((version) => versionFitsInstance(version, type, instance));
  // If a project has both a mod and a data pack, the type that was asked for is preferred.
  const wanted =
    type === 'mod' ? instanceLoaders(instance) : type === 'datapack' ? ['datapack'] : [];
  return (
    preferRelease(fitting, (version) => hasLoader(version, wanted)) ??
    // Worlds for older versions of the game fit too, but one for the instance's version is better.
    preferRelease(fitting, ({ gameVersions }) => gameVersions.includes(gameVersionOf(instance))) ??
    preferRelease(fitting, () => true)
  );
}

/** Expects the newest version first. Versions for snapshots of the game are the last choice. */
export function newInstanceDefaultsFor(
  versions: readonly FittingVersion[],
  type: ContentType,
): NewInstanceDefaults | undefined {
  const version = versions.find(({ gameVersions }) => gameVersions.some(isRelease)) ?? versions[0];
  if (!version) return undefined;
  const [minecraftVersion] = releasesOf(version.gameVersions).toSorted((a, b) =>
    compareVersionStrings(b, a),
  );
  return { minecraftVersion, loader: newInstanceLoader(version, type) };
}

export function loaderDisplayName(gameType: string): string {
  return getGameType(gameType)?.name ?? gameType;
}

/** Returns a text such as "Fabric, Quilt, Data Pack". */
export function formatLoaderList(loaders: readonly string[]): string {
  return lowerCase(loaders).map(contentLoaderName).join(', ');
}

/** Returns the name to show for a platform's loader, which may not be one of the game types. */
export function contentLoaderName(loader: string): string {
  if (loader === 'datapack') return 'Data Pack';
  return getGameType(loader)?.name ?? loader.charAt(0).toUpperCase() + loader.slice(1);
}

function newInstanceLoader(version: FittingVersion, type: ContentType): GameType {
  if (type === 'modpack' || type === 'resourcepack' || type === 'datapack') return 'vanilla';
  const preferred = LOADER_PREFERENCE.find((loader) => hasLoader(version, [loader]));
  return preferred ?? (type === 'shader' ? 'fabric' : 'vanilla');
}

function hasLoader(
  { loaders }: Pick<FittingVersion, 'loaders'>,
  wanted: readonly string[],
): boolean {
  return lowerCase(loaders).some((loader) => wanted.includes(loader));
}

function lowerCase(texts: readonly string[]): string[] {
  return texts.map((text) => text.toLowerCase());
}
