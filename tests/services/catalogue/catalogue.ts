/*
 * Turns the planned projects into files that the content platforms' services can offer, and gives
 * the ids, dates, search and sort orders that go with them. Catalogue makes the files that both
 * platforms share. Shelf narrows the catalogue to one platform, passes ordinary files through and
 * builds modpacks itself with the PackMaker it was given. Both make a file on first demand and
 * keep it by its version plan.
 */
import { createHash } from 'node:crypto';
import type { ContentPlatform } from '../../../bridge/records/content.ts';
import { curseforgeFingerprintBuffer } from '../../../main/content/platforms/curseforge-fingerprint.ts';
import { hashOf, zip, type Entries } from '../archives.ts';
import { contentFile, filenameOf } from './files.ts';
import { MODPACKS } from './modpacks.ts';
import { MODS } from './mods.ts';
import { MORE_MODS } from './more-mods.ts';
import { DATA_PACKS, RESOURCE_PACKS, SHADERS, WORLDS } from './packs.ts';
import type { PackPlan, ProjectPlan, VersionPlan } from './plans.ts';

export interface Release {
  project: ProjectPlan;
  version: VersionPlan;
}

export interface CatalogueFile {
  filename: string;
  bytes: Buffer;
  sha1: string;
  sha512: string;
  md5: string;
  fingerprint: number;
}

const ALL: ProjectPlan[] = [
  ...MODS,
  ...MODPACKS,
  ...RESOURCE_PACKS,
  ...SHADERS,
  ...DATA_PACKS,
  ...WORLDS,
  ...MORE_MODS,
];

/**
 * All projects of the two content platforms. Most projects are on both, with the same files. Only
 * modpacks have different files on each platform.
 */
export class Catalogue {
  readonly projects: readonly ProjectPlan[];
  /**
   * Keyed by the plan object itself, not by slug and number. A Shelf copies projects but keeps the
   * same version objects, so both platforms' shelves find the same file here.
   */
  readonly #files = new Map<VersionPlan, Promise<CatalogueFile>>();

  constructor(projects: ProjectPlan[] = ALL) {
    this.projects = projects;
  }

  release(slug: string, number: string): Release {
    const project = this.projects.find((each) => each.slug === slug);
    const version = project?.versions.find((each) => each.number === number);
    if (!project || !version) throw new Error(`The catalogue has no ${slug} ${number}`);
    return { project, version };
  }

  /** Makes the file on the first call only. */
  file({ project, version }: Release): Promise<CatalogueFile> {
    return remember(this.#files, version, async () =>
      describeFile(filenameOf(project, version), await contentFile(project, version)),
    );
  }
}

/** The part of the catalogue that one platform has, with modpacks in that platform's format. */
export class Shelf {
  readonly projects: readonly ProjectPlan[];
  readonly releases: readonly Release[];
  readonly #catalogue: Catalogue;
  readonly #packFile: PackMaker;
  readonly #packs = new Map<VersionPlan, Promise<CatalogueFile>>();

  constructor(catalogue: Catalogue, platform: ContentPlatform, packFile: PackMaker) {
    this.#catalogue = catalogue;
    this.#packFile = packFile;
    // Versions that are gone or are server packs stay only on CurseForge. The projects are copies,
    // so the catalogue keeps its full version lists, and a copy may end up with no versions.
    this.projects = catalogue.projects
      .filter(({ only }) => !only || only === platform)
      .map((project) => ({
        ...project,
        versions: project.versions.filter(
          ({ isGone, isServerPack }) => !(isGone || isServerPack) || platform === 'curseforge',
        ),
      }));
    this.releases = this.projects.flatMap((project) =>
      project.versions.map((version) => ({ project, version })),
    );
  }

  file(release: Release): Promise<CatalogueFile> {
    const { pack } = release.version;
    if (!pack) return this.#catalogue.file(release);
    return remember(this.#packs, release.version, async () => {
      // Looked up in the whole catalogue, not on this shelf, so a pack can contain a project that
      // this platform lacks. An unknown slug or number throws.
      const content = pack.content.map(([slug, number]) => this.#catalogue.release(slug, number));
      const { filename, entries } = await this.#packFile(release, pack, content);
      const overrides = Object.entries(pack.overrides).map(([path, text]) => [
        `overrides/${path}`,
        text,
      ]);
      const bytes = await zip({ ...entries, ...(Object.fromEntries(overrides) as Entries) });
      return describeFile(filename, bytes);
    });
  }
}

/** Returns a modpack's filename and its manifest in the platform's form, without the overrides. */
type PackMaker = (
  release: Release,
  pack: PackPlan,
  content: Release[],
) => Promise<{ filename: string; entries: Entries }>;

/**
 * Callers store promises, not finished files. Nothing is awaited between the lookup and the set,
 * so calls that overlap share one promise. A promise that fails is kept as well, and later calls
 * get the same error.
 */
function remember<K, V>(known: Map<K, V>, key: K, make: () => V): V {
  const value = known.get(key) ?? make();
  known.set(key, value);
  return value;
}

function describeFile(filename: string, bytes: Buffer): CatalogueFile {
  return {
    filename,
    bytes,
    sha1: hashOf(bytes),
    sha512: hashOf(bytes, 'sha512'),
    md5: hashOf(bytes, 'md5'),
    fingerprint: curseforgeFingerprintBuffer(bytes),
  };
}

/** Whether every word of a search is in the project's name, summary or slug. */
export function matches({ name, summary, slug }: ProjectPlan, words: string | null): boolean {
  // Words match as parts of words, so "rail" finds "railwright".
  const text = `${name} ${summary} ${slug}`.toLowerCase();
  return (words ?? '')
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word));
}

export type ProjectOrder = (a: ProjectPlan, b: ProjectPlan) => number;

export const byDownloads: ProjectOrder = (a, b) => b.downloads - a.downloads;
export const byFollowers: ProjectOrder = (a, b) => b.followers - a.followers;
/**
 * Versions are listed newest first, so the last one dates the project's creation and the first one
 * its latest change. Both orders need at least one version. The dates can be compared as text
 * because dateOf gives them all the same form.
 */
export const byCreation: ProjectOrder = (a, b) =>
  dateOf(b.versions.at(-1)!).localeCompare(dateOf(a.versions.at(-1)!));
export const byChange: ProjectOrder = (a, b) =>
  dateOf(b.versions[0]!).localeCompare(dateOf(a.versions[0]!));

export function dateOf({ published }: VersionPlan): string {
  return `${published}T12:00:00Z`;
}

export function descriptionOf({ description, name, summary }: ProjectPlan): string {
  return description ?? `${summary}\n\n*${name}* needs no settings.`;
}

/** Returns an id in Modrinth's form, always the same one for the same names. */
export function modrinthId(...names: string[]): string {
  const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789';
  // Takes the first eight bytes of the hash, one character each. There are 62 letters, so byte 61
  // gives "9", 62 gives "A" again and 255 gives "H".
  return [...digest(names).subarray(0, 8)].map((byte) => letters[byte % letters.length]).join('');
}

export function curseforgeId(...names: string[]): number {
  // Stays between 100,000 and 6,099,999: a hash that starts with the number 6,000,001 gives
  // 100,001.
  return 100_000 + (digest(names).readUInt32BE() % 6_000_000);
}

function digest(names: string[]): Buffer {
  // The slash keeps names apart, so "railwright" alone and "railwright" with "4.7.1" give
  // different ids.
  return createHash('sha1').update(names.join('/')).digest();
}
