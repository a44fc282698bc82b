import { existsSync, statSync } from 'node:fs';
import path from 'node:path';
import type { ContentItem, ContentManifest, FileHashes } from '../../../bridge/records/content.ts';
import { pathWhen } from '../../../bridge/switched-off.ts';
import { pathKey, toForwardSlashes } from '../../base/files/safe-paths.ts';
import { identityOf, isSameFile } from '../../base/files/status.ts';
import { contentFolderType, contentKey } from '../../content/manager/content-folders.ts';
import { OPTION_FILES, SERVER_FILES } from '../../content/player-files.ts';
import type { PackFileState } from '../../content/packs/pack-document.ts';
import type { ProjectRef } from '../../content/platforms/project-lookup.ts';
import type { PackFile } from './modpack.ts';

const WRITTEN_BY_GAME = [...OPTION_FILES, ...SERVER_FILES];
/** They lie beside the shader of their name. */
const SHADER_SETTINGS = /^shaderpacks\/[^/]+\.txt$/i;

/**
 * An instance that gets a version of a pack: what the version before it left there, and what is the
 * player's own. A new instance has neither.
 */
export class PackedInstance {
  readonly folder: string;
  /** What the pack's platform calls what the player has from elsewhere. */
  readonly projectOf: ReadonlyMap<string, ProjectRef>;
  /** The version before. */
  readonly versionId: string | undefined;
  /** Of the version before. */
  readonly packItems: readonly ContentItem[];
  readonly playersItems: readonly ContentItem[];
  /** Files that the version before held itself. */
  readonly oldOverrides: readonly string[];
  /** By all names that a thing has in whatever version. */
  readonly #players: ReadonlySet<string>;
  /** Paths of what the player keeps beside what the pack has in use. */
  readonly #spares: ReadonlySet<string>;
  /** By names. Undefined where files of the pack that share one differ. */
  readonly #wasEnabled: ReadonlyMap<string, boolean | undefined>;

  constructor(
    folder: string,
    { content, modpackLink, awayFromModpack = [] }: ContentManifest,
    projectOf: ReadonlyMap<string, ProjectRef> = new Map(),
  ) {
    this.folder = folder;
    this.projectOf = projectOf;
    const allNamesOf = (item: ContentItem): string[] => [
      ...this.#namesOf(item),
      ...this.#namesOf({ ...item, ...projectOf.get(item.filePath) }),
    ];
    this.versionId = modpackLink?.versionId;
    this.oldOverrides = (modpackLink?.overrideFiles ?? []).map(toForwardSlashes);
    // Whoever compared the manifest with the disk took them for the player's.
    const overrides = new Set(this.oldOverrides.flatMap((filePath) => this.#keysOf(filePath)));
    this.packItems = content.filter(({ origin }) => origin === 'modpack');
    this.playersItems = content.filter(
      ({ origin, filePath }) =>
        origin !== 'modpack' && !this.#keysOf(filePath).some((key) => overrides.has(key)),
    );
    // A switched-off copy of what the pack has in use is no choice of another version.
    const inUse = new Set(
      this.packItems.filter(({ enabled }) => enabled).flatMap((item) => this.#namesOf(item)),
    );
    const isSpare = (item: ContentItem) =>
      !item.enabled && allNamesOf(item).some((name) => inUse.has(name));
    const spares = this.playersItems.filter(isSpare);
    this.#spares = new Set(spares.map(({ filePath }) => pathKey(filePath)));
    const chosen = this.playersItems.filter((item) => !spares.includes(item));
    this.#players = new Set(chosen.flatMap(allNamesOf));
    // What is there counts for more than what is away.
    this.#wasEnabled = new Map(
      [awayFromModpack, this.packItems].flatMap((items) => this.#statesOf(items)),
    );
  }

  /**
   * Whether a pack must leave a path alone: the player's content, all worlds that are there, and what
   * by now holds his own keys or servers.
   */
  isPlayers(filePath: string): boolean {
    if (this.#isWrittenByGame(filePath)) return this.hasSettings(filePath);
    return this.isPlayersContent(filePath) || this.#isInWorld(filePath);
  }

  isPlayersContent(filePath: string): boolean {
    if (this.#spares.has(pathKey(filePath))) return true;
    return this.#keysOf(filePath).some((key) => this.#players.has(key));
  }

  /**
   * Whether a path holds settings, which a repair leaves as the player has made them. Empty files are
   * what a power cut leaves.
   */
  hasSettings(filePath: string): boolean {
    if (contentFolderType(filePath) && !SHADER_SETTINGS.test(filePath)) return false;
    const stats = statSync(path.join(this.folder, filePath), { throwIfNoEntry: false });
    return stats !== undefined && stats.size > 0;
  }

  /**
   * The files of a pack without those that the player has chosen himself, in another version
   * perhaps. What he switched off or on stays so. What he deleted comes back, as the preview of an
   * update tells: a pack may need it by now.
   */
  choose(files: readonly PackFile[]): PackFile[] {
    return files.flatMap((file) => {
      const filePath = this.placeOf(file);
      const names = this.#namesOf({ ...file, filePath });
      const isChosen = this.isPlayers(filePath) || names.some((name) => this.#players.has(name));
      if (isChosen && !this.isFound(file.path, file.hashes)) return [];
      const before = names.map((name) => this.#wasEnabled.get(name));
      return { ...file, enabled: before.find((state) => state !== undefined) ?? file.enabled };
    });
  }

  /** Where a file of the pack goes. One that is there stays switched on or off. */
  placeOf({ path: filePath, enabled }: PackFileState): string {
    const off = pathWhen(false, filePath);
    const isOff = !this.#spares.has(pathKey(off)) && existsSync(path.join(this.folder, off));
    const isOn = existsSync(path.join(this.folder, filePath)) || (enabled && !isOff);
    return isOn ? filePath : off;
  }

  /**
   * Whether the very file of a pack was found lying there: the player has fetched it for the pack, or
   * an installation broke off. Nobody knows of a found file for which versions it is.
   */
  isFound(filePath: string, { sha1 }: FileHashes): boolean {
    return this.playersItems.some(
      ({ gameVersions, fileHash, ...item }) =>
        contentKey(item.filePath) === contentKey(filePath) &&
        fileHash.sha1 !== undefined &&
        fileHash.sha1 === sha1?.toLowerCase() &&
        gameVersions.length === 0,
    );
  }

  #isInWorld(filePath: string): boolean {
    const [folder = '', world = '', ...rest] = filePath.split('/');
    if (rest.length === 0 || !this.#isSame(folder, 'saves')) return false;
    return existsSync(path.join(this.folder, folder, world));
  }

  #isWrittenByGame(filePath: string): boolean {
    return !filePath.includes('/') && WRITTEN_BY_GAME.some((name) => this.#isSame(filePath, name));
  }

  #isSame(a: string, b: string): boolean {
    return isSameFile(path.join(this.folder, a), path.join(this.folder, b));
  }

  #statesOf(items: readonly ContentItem[]): [name: string, enabled: boolean | undefined][] {
    const named = items.flatMap((item) =>
      this.#namesOf(item).map((name) => ({ name, enabled: item.enabled })),
    );
    return [...Map.groupBy(named, ({ name }) => name)].map(([name, sharing]) => {
      const [enabled, ...others] = new Set(sharing.map((each) => each.enabled));
      return [name, others.length > 0 ? undefined : enabled];
    });
  }

  /** The most telling first: of several files of a project, one is called as it was but for digits. */
  #namesOf({
    source,
    projectId,
    filePath,
  }: Pick<ContentItem, 'source' | 'projectId' | 'filePath'>) {
    const keys = this.#keysOf(filePath);
    if (!projectId) return keys;
    const project = `${source}:${projectId}`;
    return [`${project}:${contentKey(filePath).replace(/[\d.]/g, '')}`, ...keys, project];
  }

  /** What a path says, and which file there is: many paths can mean the same one. */
  #keysOf(filePath: string): string[] {
    return [contentKey(filePath), identityOf(path.join(this.folder, filePath)) ?? []].flat();
  }
}
