/*
 * Turns the merged patches of an imported pack into one playable version, and makes the id for
 * such a version. Where the patches give no asset index, client or argument list, the game's own
 * version fills the gap if it could be read. A pack that still lacks a needed piece is refused
 * with an error instead of giving a half-filled version. Names, paths and addresses that come from
 * the pack are checked or rewritten on their way into the result.
 */
import { createHash } from 'node:crypto';
import type {
  AssetIndexReference,
  JavaVersionReference,
  LibraryEntry,
  RemoteFile,
  VersionJson,
} from '../../../bridge/records/version-json.ts';
import type { VersionType } from '../../../bridge/records/versions.ts';
import { isSafeName, isVersionName } from '../../base/files/names.ts';
import { createLogger } from '../../base/log.ts';
import { overHttps } from '../../base/network/hosts.ts';
import { libraryFile } from '../../gamefiles/downloads/version-tasks.ts';
import { canonicalRuntimeComponent, isComponentName } from '../../gamefiles/java/components.ts';
import { getJavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';
import { mavenToPath } from '../../gamefiles/libraries/maven.ts';
import { DEFAULT_JAVA_VERSION } from '../../gamefiles/versions/version-resolver.ts';
import { componentVersion, findOwnClient, jarModKey, type MmcPack } from './mmc-pack.ts';
import { readVanillaVersion, type MergedPatches, type MmcPatch } from './mmc-patches.ts';

const log = createLogger('Instance/Import/MMCReconstruct');

/**
 * Typed as unknown so that `includes` accepts any value from a pack, while `satisfies` still
 * checks the entries against VersionType.
 */
const VERSION_TYPES: readonly unknown[] = [
  'release',
  'snapshot',
  'old_beta',
  'old_alpha',
  'pending',
  'custom',
] satisfies VersionType[];

/** Returns the version that the merged patches describe. Fails if it could never be played. */
export async function buildMmcVersionJson(
  merged: MergedPatches,
  { id, mcVersion }: { id: string; mcVersion: string },
): Promise<VersionJson> {
  const { jarModFiles, libraries, mainJar, minecraftArguments } = merged;
  // Both refusals come before anything is read: without its tweaker or one of its jar mods, the
  // result would be a different game from the one the pack describes.
  if (merged.hasTweakers) {
    throw new Error('The pack uses a launch tweaker that is not supported yet');
  }
  if (merged.droppedJarMods > 0) {
    throw new Error('The pack contains a jar mod entry that could not be read');
  }
  // May be undefined. A pack that brings its own asset index and client can do without it.
  const vanilla = await readVanillaVersion(mcVersion);
  const assetIndex = merged.assetIndex ?? vanilla?.assetIndex;
  const client = mainJar ?? vanilla?.downloads?.client;
  if (!assetIndex) throw new Error('The pack is missing Minecraft asset information');
  if (!client) throw new Error('The pack has no Minecraft client to download');
  // Only a pack with jar mods may leave out the main class; it then gets the game's usual one
  // below.
  const isPlain = jarModFiles.length === 0;
  if (isPlain && !merged.mainClass) {
    throw new Error('The pack does not define a launchable main class');
  }
  const assets = assetsName({ ...assetIndex, id: assetIndex.id ?? merged.assets }, vanilla);
  libraries.forEach(assertStaysInside);

  // Each time stands in for the other. If both are missing, both become the present moment.
  const releaseTime = merged.releaseTime ?? merged.time ?? new Date().toISOString();
  // Without jar mods the client is an ordinary download. With them it becomes the base that the
  // jar mods are applied to, and a jar mod without a URL is passed on as its `file` value alone.
  return {
    id,
    broughtBy: 'pack',
    jar: id,
    type: versionType(merged.type),
    time: merged.time ?? releaseTime,
    releaseTime,
    mainClass: merged.mainClass ?? 'net.minecraft.client.Minecraft',
    // Patches can't hold the argument list of newer game versions: the game's own list is used.
    ...(minecraftArguments
      ? { minecraftArguments }
      : { minecraftArguments: vanilla?.minecraftArguments, arguments: vanilla?.arguments }),
    libraries,
    assets,
    assetIndex: { ...assetIndex, id: assets },
    javaVersion: await javaVersionOf(merged),
    ...(isPlain
      ? { downloads: { client: protectedFile(client) } }
      : {
          jarMods: {
            base: protectedFile(client),
            files: jarModFiles.map((file) => (file.url ? protectedFile(file) : file.file)),
          },
        }),
  };
}

/** Makes the version's id from the game's version and the custom client or jar mod. */
export function mmcVersionId(
  pack: MmcPack,
  { mcVersion, patches }: { mcVersion: string; patches: readonly MmcPatch[] },
): string {
  const custom = findOwnClient(pack);
  // `||` also replaces an empty key, which `??` would let through.
  const key = custom ? (jarModKey(custom) ?? custom.uid) || 'jarmod' : 'custom';
  const patch = patches.find(({ uid }) => uid === custom?.uid);
  const version = patch?.version ?? (custom && componentVersion(custom)) ?? '';
  // A missing version leaves a hyphen at the end, which the second replacement drops:
  // "1.7.10-custom-" becomes "1.7.10-custom".
  const id = `${mcVersion}-${key}-${version}`
    .replace(/[^A-Za-z0-9_.-]+/g, '-')
    // The lookbehind keeps a long run of hyphens from taking quadratic time.
    .replace(/(?<!-)-+$/, '');
  // The replacements leave dots and the length alone, so the finished id still has to pass the
  // check.
  if (!isVersionName(id)) throw new Error('Could not derive a safe version id for the pack');
  return id;
}

/** Renames an asset index that isn't the game's own, so that it can't replace the game's. */
function assetsName(index: AssetIndexReference, vanilla: VersionJson | undefined): string {
  const [id, sha1] = [String(index.id), String(index.sha1)];
  if (!isSafeName(id)) throw new Error(`Unsafe asset index in pack: ${id}`);
  const { assetIndex: own } = vanilla ?? {};
  // Both id and hash must match. An index with the game's id but other content gets a new name, as
  // does every index when the game's version couldn't be read.
  if (own?.id === id && own.sha1 === sha1) return id;
  // The digest depends only on hash and URL, so the same index gets the same name in each import.
  return `${id}-${createHash('sha1').update(`${sha1} ${index.url}`).digest('hex')}`;
}

/** Fails if a file of the library would lie outside the libraries folder. */
function assertStaysInside({ name, downloads }: LibraryEntry): void {
  const { artifact, classifiers = {} } = downloads ?? {};
  // Called only for its error; the path it returns isn't needed. A path given by the pack counts
  // before the one made from the library's name.
  libraryFile(artifact?.path ?? mavenToPath(String(name)));
  for (const [classifier, file] of Object.entries(classifiers)) {
    libraryFile(file.path ?? mavenToPath(name, classifier));
  }
}

/** Uses HTTPS for a file without a hash: nothing else protects such a file. */
function protectedFile<T extends Partial<RemoteFile> & { url?: string }>(file: T): T {
  // Returns a changed copy, so the merged patches keep their own address.
  return file.sha1 || !file.url ? file : { ...file, url: overHttps(file.url) };
}

function versionType(type: unknown): VersionType {
  return VERSION_TYPES.includes(type) ? (type as VersionType) : 'custom';
}

async function javaVersionOf(merged: MergedPatches): Promise<JavaVersionReference> {
  const { compatibleJavaName: name, compatibleJavaMajors: majors = [] } = merged;
  const type = versionType(merged.gameReleaseType ?? merged.type);
  const isOld = type === 'old_beta' || type === 'old_alpha';
  // Comes before the component check: an old beta or alpha that names no Java versions, or lists 8
  // among them, gets the default even if the pack names a component.
  if (isOld && (majors.length === 0 || majors.includes(8))) return DEFAULT_JAVA_VERSION;

  // The lowest listed version wins: [21, 17] gives 17. The length check matters because
  // `Math.min()` of nothing is Infinity.
  const majorVersion = majors.length > 0 ? Math.min(...majors) : DEFAULT_JAVA_VERSION.majorVersion;
  if (isComponentName(name)) return { component: canonicalRuntimeComponent(name), majorVersion };
  if (majorVersion === DEFAULT_JAVA_VERSION.majorVersion) return DEFAULT_JAVA_VERSION;
  // Reached only if the pack names no usable component and wants another Java version than the
  // default.
  const component = await getJavaRuntimeManager().componentForMajor(majorVersion);
  if (component) return { component, majorVersion };
  log.warn(`No runtime component found for Java ${majorVersion}; using the default runtime`);
  return DEFAULT_JAVA_VERSION;
}
