import { modFileLoaders } from '../../../bridge/game-types.ts';
import type {
  ContentType,
  DependencyType,
  Project,
  ProjectVersion,
  ReleaseType,
} from '../../../bridge/records/content.ts';
import { text } from './read-records.ts';

export const CURSEFORGE_GAME_ID = 432;

/** CurseForge calls the type of a project its "class". */
const CLASS_IDS = {
  mod: 6,
  modpack: 4471,
  resourcepack: 12,
  shader: 6552,
  datapack: 6945,
  world: 17,
} as const satisfies Record<ContentType, number>;

/** The platform's numbers of mod loaders. It has others that no instance uses. */
const LOADER_NAMES: ReadonlyMap<number | null | undefined, string> = new Map([
  [1, 'forge'],
  [3, 'liteloader'],
  [4, 'fabric'],
  [5, 'quilt'],
  [6, 'neoforge'],
]);

export const CURSEFORGE_RELEASE_TYPES: Record<number, ReleaseType> = {
  1: 'release',
  2: 'beta',
  3: 'alpha',
};

export const CURSEFORGE_DEPENDENCY_TYPES: Record<number, DependencyType> = {
  1: 'embedded',
  2: 'optional',
  3: 'required',
  5: 'incompatible',
  6: 'embedded',
};

// The platform's own records, as far as they are used. Any of the optional fields may be null.

export interface CurseforgeMod {
  id: number;
  slug: string;
  classId?: number | null;
  name: string;
  summary: string;
  authors: { id: number; name: string; url?: string | null }[];
  logo?: { thumbnailUrl?: string | null } | null;
  screenshots?: { url?: string | null; thumbnailUrl?: string | null }[] | null;
  downloadCount: number;
  thumbsUpCount?: number | null;
  categories: { slug: string }[];
  /** The newest files, one for each game version, loader and kind of release. */
  latestFilesIndexes: { fileId: number; gameVersion: string; modLoader?: number | null }[];
  /** For an address that the project doesn't have, the platform may send an empty text. */
  links?: Partial<
    Record<'websiteUrl' | 'sourceUrl' | 'issuesUrl' | 'wikiUrl', string | null>
  > | null;
  dateCreated: string;
  dateModified: string;
  allowModDistribution?: boolean | null;
}

export interface CurseforgeFile {
  id: number;
  modId: number;
  displayName: string;
  fileName: string;
  releaseType: number;
  fileDate: string;
  fileLength: number;
  downloadCount: number;
  downloadUrl?: string | null;
  /** This list also has the names of loaders, and "Client" and "Server". */
  gameVersions: string[];
  /** Algorithm 1 is SHA-1, 2 is MD5. */
  hashes: { value: string; algo: number }[];
  dependencies: { modId: number; relationType: number }[];
  fileFingerprint?: number;
  isAvailable?: boolean;
  /** The file sets up a modpack's server, and can't be played. */
  isServerPack?: boolean | null;
}

export function curseforgeClassIdFor(type: ContentType): number {
  return CLASS_IDS[type] ?? CLASS_IDS.mod;
}

/** The platform's number of the first loader that it knows; LiteLoader can't be searched for. */
export function curseforgeLoaderTypeFor(loaders: readonly string[] = []): number | undefined {
  for (const loader of loaders) {
    const name = loader.toLowerCase();
    const type = [...LOADER_NAMES].find(([, known]) => known === name)?.[0];
    if (type && name !== 'liteloader') return type;
  }
  return undefined;
}

/** Returns a list with the loader of this number; empty if no instance can use that loader. */
export function curseforgeLoaderNames(type: number | null | undefined): string[] {
  const name = LOADER_NAMES.get(type);
  return name ? [name] : [];
}

/** The loaders of a mod's newest files, either for one game version or for all. */
export function curseforgeLoadersOf(mod: CurseforgeMod, gameVersion?: string): string[] {
  const isMod = contentTypeOf(mod.classId) === 'mod';
  const loaders = mod.latestFilesIndexes
    .filter((file) => !gameVersion || file.gameVersion === gameVersion)
    .map(({ modLoader }) => curseforgeLoaderNames(modLoader))
    .flatMap((named) => (isMod ? modFileLoaders(named) : named));
  return [...new Set(loaders)];
}

export function mapCurseforgeProject(mod: CurseforgeMod): Project {
  const authors = mod.authors.map(({ id, name, url }) => ({
    id: String(id),
    name,
    url: url ?? undefined,
  }));
  const gallery = (mod.screenshots ?? []).flatMap(({ url, thumbnailUrl }) =>
    url ? [{ thumbnail: thumbnailUrl || url, full: url }] : [],
  );
  return {
    id: String(mod.id),
    slug: mod.slug,
    source: 'curseforge',
    type: contentTypeOf(mod.classId),
    name: text(mod.name),
    summary: mod.summary,
    author: authors[0]?.name ?? '',
    authors,
    iconUrl: mod.logo?.thumbnailUrl ?? undefined,
    ...(gallery[0] && {
      gallery,
      bannerUrl: gallery[0].full,
      featuredGallery: gallery[0].full,
    }),
    downloadCount: mod.downloadCount,
    followerCount: mod.thumbsUpCount ?? 0,
    categories: mod.categories.map(({ slug }) => slug),
    gameVersions: mod.latestFilesIndexes
      .map(({ gameVersion }) => gameVersion)
      .filter(isGameVersion),
    loaders: curseforgeLoadersOf(mod),
    websiteUrl: mod.links?.websiteUrl || undefined,
    sourceUrl: mod.links?.sourceUrl || undefined,
    issuesUrl: mod.links?.issuesUrl || undefined,
    wikiUrl: mod.links?.wikiUrl || undefined,
    dateCreated: mod.dateCreated,
    dateModified: mod.dateModified,
    allowDistribution: mod.allowModDistribution ?? true,
  };
}

export function mapCurseforgeFile(file: CurseforgeFile): ProjectVersion {
  const id = String(file.id);
  // The platform has no number for the loader Rift, but names it in `gameVersions`.
  const loaderNames = new Set([...LOADER_NAMES.values(), 'rift']);
  const hashOf = (algorithm: number) => file.hashes.find(({ algo }) => algo === algorithm)?.value;
  const [sha1, md5] = [hashOf(1), hashOf(2)];
  return {
    id,
    projectId: String(file.modId),
    name: file.displayName,
    versionNumber: extractVersionNumber(file.displayName),
    releaseType: CURSEFORGE_RELEASE_TYPES[file.releaseType] ?? 'release',
    gameVersions: file.gameVersions.filter(isGameVersion),
    loaders: file.gameVersions
      .map((label) => label.toLowerCase())
      .filter((label) => loaderNames.has(label)),
    files: [
      {
        id,
        url: file.downloadUrl || null,
        filename: file.fileName,
        size: file.fileLength,
        hashes: { ...(sha1 && { sha1 }), ...(md5 && { md5 }) },
        primary: true,
      },
    ],
    dependencies: file.dependencies.map(({ modId, relationType }) => ({
      projectId: String(modId),
      type: CURSEFORGE_DEPENDENCY_TYPES[relationType] ?? 'optional',
    })),
    downloadCount: file.downloadCount,
    datePublished: file.fileDate,
  };
}

/** The platform has no version numbers, but most names of files hold one. */
export function extractVersionNumber(displayName: string): string {
  const name = displayName.trim();
  if (name === '') return displayName;
  if (/^v?\d[\w.+-]*$/i.test(name)) return name.replace(/^v/i, '');
  const marked = [...name.matchAll(/\bv(\d+\.\d[\w.-]*)/gi)].at(-1);
  return marked?.[1] ?? name;
}

function contentTypeOf(classId: number | null | undefined): ContentType {
  const known = Object.entries(CLASS_IDS).find(([, id]) => id === classId);
  return known ? (known[0] as ContentType) : 'mod';
}

function isGameVersion(label: string): boolean {
  return /^\d+\.\d/.test(label);
}
