/*
 * Describes the records that Modrinth sends and maps them to the app's own projects and versions.
 * Search hits and full projects share `commonFields`, and each mapper adds the fields that the two
 * kinds of record name differently. Types that the app doesn't know are replaced by a default, and
 * most absent details become undefined instead of null. The mappers send no requests and filter
 * out no versions: callers use `isServerPlugin` for that.
 */
import type {
  ContentType,
  DependencyType,
  GalleryImage,
  Project,
  ProjectDependency,
  ProjectVersion,
  ReleaseType,
} from '../../../bridge/records/content.ts';
import { text } from './read-records.ts';

// The platform's own records, as far as they are used. Any of the optional fields may be null.

interface ModrinthProjectBase {
  slug: string;
  project_type: string;
  title: string;
  description: string;
  icon_url?: string | null;
  downloads: number;
  categories: string[];
  /** Addresses in search results, objects elsewhere. */
  gallery?: (string | ModrinthGalleryImage)[] | null;
  featured_gallery?: string | ModrinthGalleryImage | null;
}

/**
 * An image without `url` is left out of the gallery. `raw_url` is used as the full size, with
 * `url` as its thumbnail.
 */
export interface ModrinthGalleryImage {
  url?: string;
  raw_url?: string | null;
  featured?: boolean;
}

export interface ModrinthSearchHit extends ModrinthProjectBase {
  project_id: string;
  author: string;
  follows: number;
  /** Game versions. */
  versions: string[];
  date_created: string;
  date_modified: string;
  latest_version?: string | null;
}

export interface ModrinthProject extends ModrinthProjectBase {
  id: string;
  /**
   * Only the team's id. Its members take a request of their own and reach `mapModrinthProject`
   * separately.
   */
  team?: string | null;
  body?: string | null;
  followers: number;
  game_versions: string[];
  loaders: string[];
  /** Ids of all versions. */
  versions?: string[];
  source_url?: string | null;
  issues_url?: string | null;
  wiki_url?: string | null;
  published: string;
  updated: string;
}

export interface ModrinthTeamMember {
  user: { username: string };
}

export interface ModrinthVersion {
  id: string;
  project_id: string;
  name: string;
  version_number: string;
  version_type: string;
  game_versions: string[];
  loaders: string[];
  files: {
    hashes: { sha1: string; sha512: string };
    url: string;
    filename: string;
    size: number;
    primary: boolean;
    /** Set only for additional files, such as the resource pack of a mod. */
    file_type?: string | null;
  }[];
  dependencies: {
    project_id?: string | null;
    version_id?: string | null;
    dependency_type: string;
  }[];
  downloads: number;
  date_published: string;
  changelog?: string | null;
}

/** `searched` replaces Modrinth's own type, which is "mod" for data packs. */
export function mapModrinthSearchHit(hit: ModrinthSearchHit, searched?: ContentType): Project {
  // A hit has no separate list of loaders, so `loaders` stays empty, and it names its author
  // without an id.
  return {
    ...commonFields(hit),
    id: hit.project_id,
    type: searched ?? contentTypeOf(hit.project_type),
    author: hit.author,
    authors: [{ id: '', name: hit.author }],
    followerCount: hit.follows,
    gameVersions: hit.versions.map(text),
    loaders: [],
    dateCreated: hit.date_created,
    dateModified: hit.date_modified,
    latestVersion: hit.latest_version ?? undefined,
  };
}

export function mapModrinthProject(
  project: ModrinthProject,
  members: readonly ModrinthTeamMember[] = [],
): Project {
  // The first member in the platform's order becomes `author`. Without members, `author` is an
  // empty string and `authors` an empty list.
  const authors = members.map(({ user }) => ({ id: '', name: user.username }));
  return {
    ...commonFields(project),
    id: project.id,
    type: isDataPack(project) ? 'datapack' : contentTypeOf(project.project_type),
    description: project.body ?? undefined,
    author: authors[0]?.name ?? '',
    authors,
    followerCount: project.followers,
    gameVersions: project.game_versions.map(text),
    loaders: project.loaders.map(text),
    sourceUrl: project.source_url ?? undefined,
    issuesUrl: project.issues_url ?? undefined,
    wikiUrl: project.wiki_url ?? undefined,
    dateCreated: project.published,
    dateModified: project.updated,
  };
}

/** Whether only a server can load the version. Many projects of mods have such versions, too. */
export function isServerPlugin({ loaders }: Pick<ModrinthVersion, 'loaders'>): boolean {
  // Versions for "paper" and "spigot" match, but one for "paper" and "fabric" doesn't, as a client
  // can load it. The check of the length is needed because `every` is true for an empty list,
  // which would hide versions that name no loader.
  return loaders.length > 0 && loaders.every((loader) => SERVER_LOADERS.has(loader));
}

/**
 * The changelog isn't carried over. A version type that the app doesn't know counts as a release,
 * and a file is identified by its SHA-512 hash.
 */
export function mapModrinthVersion(version: ModrinthVersion): ProjectVersion {
  return {
    id: version.id,
    projectId: version.project_id,
    name: version.name,
    versionNumber: version.version_number,
    releaseType: oneOf(RELEASE_TYPES, version.version_type) ?? 'release',
    gameVersions: version.game_versions.map(text),
    // A modpack's version also lists "mrpack", the format of its file.
    loaders: version.loaders.map(text).filter((loader) => loader !== 'mrpack'),
    files: mainFilesFirst(version.files).map(({ hashes, url, filename, size, primary }) => ({
      id: hashes.sha512,
      url,
      filename,
      size,
      hashes: { sha1: hashes.sha1, sha512: hashes.sha512 },
      primary,
    })),
    dependencies: version.dependencies.flatMap((dependency): ProjectDependency[] => {
      // The default replaces only undefined, but a null from the platform is null already, so
      // `versionId` is a string or null.
      const { project_id: projectId, version_id: versionId = null } = dependency;
      // A dependency may name a project, a version or both. One that names neither can't be looked
      // up.
      if (!projectId && !versionId) return [];
      // An unknown kind becomes optional, so it neither demands another project nor rules one out.
      const type = oneOf(DEPENDENCY_TYPES, dependency.dependency_type) ?? 'optional';
      return [{ ...(projectId && { projectId }), versionId, type }];
    }),
    downloadCount: version.downloads,
    datePublished: version.date_published,
  };
}

/**
 * A project type that isn't listed here is mapped to "mod" by `contentTypeOf`.
 */
const CONTENT_TYPES: readonly ContentType[] = [
  'mod',
  'modpack',
  'resourcepack',
  'shader',
  'datapack',
];
/**
 * Names are compared exactly, in lower case. A server loader that isn't listed makes
 * `isServerPlugin` false for its versions, so they are offered like others.
 */
const SERVER_LOADERS: ReadonlySet<string> = new Set([
  'bukkit',
  'bungeecord',
  'folia',
  'paper',
  'purpur',
  'spigot',
  'sponge',
  'velocity',
  'waterfall',
]);
const RELEASE_TYPES: readonly ReleaseType[] = ['release', 'beta', 'alpha'];
const DEPENDENCY_TYPES: readonly DependencyType[] = [
  'required',
  'optional',
  'incompatible',
  'embedded',
];

/**
 * `gallery` is left out entirely when it has no usable image, so readers see undefined and not an
 * empty list.
 */
function commonFields(project: ModrinthProjectBase) {
  const gallery = galleryOf(project);
  return {
    slug: project.slug,
    source: 'modrinth' as const,
    name: text(project.title),
    summary: project.description,
    iconUrl: project.icon_url ?? undefined,
    ...(gallery.length > 0 && { gallery }),
    featuredGallery: featuredGalleryOf(project),
    downloadCount: project.downloads,
    categories: project.categories.map(text),
    allowDistribution: true,
  };
}

/** Puts additional files last. If no file is marked as primary, the first file is installed. */
function mainFilesFirst(files: ModrinthVersion['files']): ModrinthVersion['files'] {
  // The negation applies before the comparison, so `isMain` selects files without a `file_type`. A
  // resource pack with a type, followed by a jar without one, becomes jar, then pack. Within each
  // half, the platform's order is kept.
  const [main, besides] = [true, false].map((isMain) =>
    files.filter(({ file_type }) => !file_type === isMain),
  );
  return [...main!, ...besides!];
}

function contentTypeOf(projectType: string): ContentType {
  return oneOf(CONTENT_TYPES, projectType) ?? 'mod';
}

/**
 * A project for both "datapack" and "fabric" stays a mod. An empty list has to be excluded,
 * because `every` would accept it.
 */
function isDataPack({ project_type, loaders }: ModrinthProject): boolean {
  return project_type === 'mod' && loaders.length > 0 && loaders.every((it) => it === 'datapack');
}

function galleryOf({ gallery }: ModrinthProjectBase): GalleryImage[] {
  return (gallery ?? []).flatMap((image) => {
    if (typeof image === 'string') return image ? [{ thumbnail: image, full: image }] : [];
    if (!image?.url) return [];
    // An empty `raw_url` falls back to `url` too, which `??` wouldn't do.
    return [{ thumbnail: image.url, full: image.raw_url || image.url }];
  });
}

/**
 * Tries the project's own field first, as an address or an object, and then the first gallery
 * image marked as featured. Undefined if neither exists.
 */
function featuredGalleryOf({
  featured_gallery: featured,
  gallery,
}: ModrinthProjectBase): string | undefined {
  if (typeof featured === 'string') return featured;
  if (featured?.url) return featured.url;
  // The type of null is "object" too, so null entries pass this filter and the next line needs its
  // `?.`.
  const images = (gallery ?? []).filter((image) => typeof image === 'object');
  return images.find((image) => image?.featured)?.url;
}

/**
 * Narrows a string from the platform to one of the app's own types. Undefined for an unknown value
 * lets each caller choose its default with `??`.
 */
function oneOf<T extends string>(values: readonly T[], value: string): T | undefined {
  return values.find((known) => known === value);
}
