import { closeSync, existsSync, openSync, readSync } from 'node:fs';
import path from 'node:path';
import { isKeptAside } from '../../../bridge/kept-aside.ts';
import type { ContentItem, ContentManifest, FileHashes } from '../../../bridge/records/content.ts';
import { isSwitchedOff, pathWhen, switchedPath } from '../../../bridge/switched-off.ts';
import { isSamePath, pathKey, toForwardSlashes } from '../../base/files/safe-paths.ts';
import { identityOf, isSameFile } from '../../base/files/status.ts';
import {
  contentFolderType,
  contentKey,
  isArchive,
  possiblePaths,
  versionlessKey,
} from '../../content/manager/content-folders.ts';
import { isFoundItem } from '../../content/manager/found-item.ts';
import { MAP_FOLDERS, OPTION_FILES, SERVER_FILES } from '../../content/player-files.ts';
import type { PackFileState } from '../../content/packs/pack-document.ts';
import type { ProjectRef } from '../../content/platforms/project-lookup.ts';
import type { LostFile, Modpack, PackFile } from './modpack.ts';

const WRITTEN_BY_GAME = [...OPTION_FILES, ...SERVER_FILES];
/** They lie beside the shader of their name. */
const SHADER_SETTINGS = /^shaderpacks\/[^/]+\.txt$/i;

/** A file that the pack's version before has placed, as it is by now. */
type PlacedFile = Pick<ContentItem, 'filePath' | 'enabled' | 'packEnabled'> & Partial<ProjectRef>;

/**
 * An instance that gets a version of a pack: what the version before it left there, and what is the
 * player's own. A new instance has neither.
 */
export class PackedInstance {
  readonly folder: string;
  /** For the player's files from elsewhere, by path: their projects on the pack's platform. */
  readonly projectOf: ReadonlyMap<string, ProjectRef>;
  /** The version before. */
  readonly versionId: string | undefined;
  /** Of the version before, without what somebody has put aside since. */
  readonly packItems: readonly ContentItem[];
  readonly playersItems: readonly ContentItem[];
  /** `playersItems` without those that he only keeps beside the pack's. */
  readonly playersChoice: readonly ContentItem[];
  /** Files that the version before held itself. */
  readonly oldOverrides: readonly string[];
  /** The names of `playersChoice`: paths, and also projects, since another version has another path. */
  readonly #players: ReadonlySet<string>;
  /** The names of what can take the place of a pack's file that nobody has any more. */
  readonly #standIns: ReadonlySet<string>;
  /** Paths of what the player keeps beside what the pack has. */
  readonly #spares: ReadonlySet<string>;
  /** By name, whether the player has turned a file on or off. Undefined where files of one name differ. */
  readonly #switched: ReadonlyMap<string, boolean | undefined>;

  constructor(
    folder: string,
    { content, modpackLink, awayFromModpack = [] }: ContentManifest,
    game: Pick<Modpack, 'gameType' | 'minecraftVersion'>,
    projectOf: ReadonlyMap<string, ProjectRef> = new Map(),
  ) {
    this.folder = folder;
    this.projectOf = projectOf;
    const allNamesOf = (item: ContentItem): string[] => [
      ...this.#namesOf(item.filePath, item),
      ...this.#namesOf(item.filePath, projectOf.get(item.filePath)),
    ];
    this.versionId = modpackLink?.versionId;
    this.oldOverrides = (modpackLink?.overrideFiles ?? []).map(toForwardSlashes);
    // The manifest lists these as the player's, since they were found on the disk.
    const overrides = new Set(this.oldOverrides.flatMap((filePath) => this.#keysOf(filePath)));
    const isAside = (item: ContentItem) => isKeptAside(game, item);
    const isOfPack = ({ origin }: ContentItem) => origin === 'modpack';
    this.packItems = content.filter((item) => isOfPack(item) && !isAside(item));
    this.playersItems = content.filter((item) =>
      isOfPack(item)
        ? isAside(item)
        : !this.#keysOf(item.filePath).some((key) => overrides.has(key)),
    );
    // A copy of what the pack has doesn't replace it, except a mod in use: the game refuses two.
    const ofPack = new Set(this.packItems.flatMap((item) => this.#namesOf(item.filePath, item)));
    const isModInUse = ({ contentType, enabled }: ContentItem) => contentType === 'mod' && enabled;
    const isSpare = (item: ContentItem) =>
      isAside(item) || (!isModInUse(item) && allNamesOf(item).some((name) => ofPack.has(name)));
    const spares = this.playersItems.filter(isSpare);
    // The pack may replace what it has itself brought into a folder such as "mods/old".
    const kept = spares.filter((item) => !isOfPack(item));
    this.#spares = new Set(kept.map(({ filePath }) => pathKey(filePath)));
    this.playersChoice = this.playersItems.filter((item) => !spares.includes(item));
    this.#players = new Set(this.playersChoice.flatMap(allNamesOf));
    // A resource pack in use beside the pack's doesn't replace it, but may stand in for it later.
    const inUse = this.playersItems.filter((item) => item.enabled && !isAside(item));
    this.#standIns = new Set([...this.playersChoice, ...inUse].flatMap(allNamesOf));
    // What he has fetched for the pack is on or off as he put it there.
    const found = this.playersChoice.flatMap(({ filePath, enabled }) =>
      this.#keysOf(filePath).map((key) => [key, enabled] as const),
    );
    const placed = [...this.packItems, ...this.#placedOverrides()];
    // The last entry of a name counts: files that are there overrule those of `awayFromModpack`.
    const choices = [awayFromModpack, placed].flatMap((files) => this.#choicesIn(files));
    this.#switched = new Map([...found, ...choices]);
  }

  /**
   * Whether a pack must leave a path alone: the player's content, all worlds that are there, and what
   * by now holds his own keys, servers or maps.
   */
  isPlayers(filePath: string): boolean {
    if (this.#isWrittenByGame(filePath)) return this.hasSettings(filePath);
    return this.isPlayersContent(filePath) || this.#isInWorld(filePath);
  }

  isPlayersContent(filePath: string): boolean {
    if (this.#spares.has(pathKey(filePath))) return true;
    return this.#players.size > 0 && this.#keysOf(filePath).some((key) => this.#players.has(key));
  }

  /** Whether a path holds settings, which a repair leaves as the player has made them. */
  hasSettings(filePath: string): boolean {
    if (contentFolderType(filePath) && !SHADER_SETTINGS.test(filePath)) return false;
    const file = path.join(this.folder, filePath);
    return existsSync(file) && !isBlank(file);
  }

  /**
   * The files of a pack without those that the player has chosen himself, in another version
   * perhaps. What he deleted comes back, as the preview of an update tells: a pack may need it by now.
   */
  choose(files: readonly PackFile[]): PackFile[] {
    return files.filter((file) => {
      const isChosen =
        this.isPlayers(this.placeOf(file)) ||
        this.#namesOf(file.path, file).some((name) => this.#players.has(name));
      return !isChosen || this.isFound(file.path, file.hashes);
    });
  }

  /** Where a file of the pack goes: on or off as the player has chosen, else as the pack says. */
  placeOf({ path: filePath, enabled, ...ref }: PackFileState & Partial<ProjectRef>): string {
    if (this.#switched.size === 0) return pathWhen(enabled, filePath);
    const choices = this.#switchNamesOf(filePath, ref).map((name) => this.#switched.get(name));
    return pathWhen(choices.find((choice) => choice !== undefined) ?? enabled, filePath);
  }

  /** Where a file of the pack lies, also if somebody has turned it on or off; nothing when it is gone. */
  find(filePath: string): string | undefined {
    return possiblePaths(filePath).find(
      (place) => !this.#spares.has(pathKey(place)) && existsSync(path.join(this.folder, place)),
    );
  }

  /**
   * Whether the very file of a pack was found lying there: the player has fetched it for the pack, or
   * an installation broke off.
   */
  isFound(filePath: string, { sha1 }: FileHashes): boolean {
    return this.playersItems.some(
      (item) =>
        contentKey(item.filePath) === contentKey(filePath) &&
        item.fileHash.sha1 !== undefined &&
        item.fileHash.sha1 === sha1?.toLowerCase() &&
        isFoundItem(item),
    );
  }

  /** A file that the version before has placed and that nobody has any more. */
  findLost({ source, versionId }: LostFile): ContentItem | undefined {
    return this.packItems.find(
      (item) => item.source === source && item.versionId === versionId && this.find(item.filePath),
    );
  }

  /** Whether the player has something that can stand in for a file that nobody has any more. */
  hasOwnVersion({
    source,
    projectId,
    name,
    path: filePath,
  }: Partial<LostFile & PackFile>): boolean {
    if (projectId && this.#standIns.has(`${source}:${projectId}`)) return true;
    // What comes from elsewhere is only known by its name.
    return this.playersChoice.some(
      (item) =>
        item.name.toLowerCase() === name?.toLowerCase() ||
        (filePath && versionlessKey(item.filePath) === versionlessKey(filePath)),
    );
  }

  #isInWorld(filePath: string): boolean {
    const [folder = '', world = '', ...rest] = filePath.split('/');
    if (rest.length === 0 || !this.#isSame(folder, 'saves')) return false;
    return existsSync(path.join(this.folder, folder, world));
  }

  #isWrittenByGame(filePath: string): boolean {
    const [start = '', ...rest] = filePath.split('/');
    if (rest.length === 0) return WRITTEN_BY_GAME.some((name) => this.#isSame(start, name));
    // By names alone: a pack may have thousands of files in folders.
    return MAP_FOLDERS.some((folder) => isSamePath(start, folder));
  }

  #isSame(a: string, b: string): boolean {
    return isSameFile(path.join(this.folder, a), path.join(this.folder, b));
  }

  /** Of settings, which may be thousands, only those that somebody has turned on or off. */
  #placedOverrides(): PlacedFile[] {
    return this.oldOverrides.flatMap((filePath) => {
      const place = this.find(filePath);
      const isPlain = place === filePath && !isArchive(place) && !isSwitchedOff(place);
      if (!place || isPlain) return [];
      return { filePath, enabled: !isSwitchedOff(place), packEnabled: !isSwitchedOff(filePath) };
    });
  }

  /** A file that is on or off as the pack wants it is no choice. Without `packEnabled`, each is one. */
  #choicesIn(files: readonly PlacedFile[]): [name: string, choice: boolean | undefined][] {
    const named = files.flatMap(({ filePath, enabled, packEnabled, ...ref }) => {
      const choice = enabled === packEnabled ? undefined : enabled;
      // Also without the project, which may not be known yet for the file's next version.
      const names = [ref, {}].flatMap((each) => this.#switchNamesOf(filePath, each));
      return names.map((name) => ({ name, choice }));
    });
    return [...Map.groupBy(named, ({ name }) => name)].map(([name, sharing]) => {
      const [choice, ...others] = new Set(sharing.map((each) => each.choice));
      return [name, others.length > 0 ? undefined : choice];
    });
  }

  /**
   * The surest name first: the project with the file's name, without the version's digits. Another
   * project may have a file of that name, and one project several files.
   */
  #switchNamesOf(filePath: string, ref: Partial<ProjectRef>): string[] {
    const names = this.#namesOf(filePath, ref);
    if (!isArchive(filePath)) return names;
    return [`${ref.projectId ?? ''}:${versionlessKey(filePath)}`, ...names];
  }

  #namesOf(filePath: string, { source, projectId }: Partial<ProjectRef> = {}): string[] {
    return [...this.#keysOf(filePath), projectId ? `${source}:${projectId}` : []].flat();
  }

  /**
   * The path and its file's identity: several paths can lead to one file. Finding that asks the disk,
   * which takes its time where a pack has thousands of files.
   */
  #keysOf(filePath: string): string[] {
    const identityAt = (place: string) => identityOf(path.join(this.folder, place));
    const identity = identityAt(filePath) ?? identityAt(switchedPath(filePath)) ?? [];
    return [contentKey(filePath), identity].flat();
  }
}

/** A power cut leaves empty files, and Windows some that are full of zeros. */
function isBlank(file: string): boolean {
  try {
    const descriptor = openSync(file, 'r');
    try {
      const start = Buffer.alloc(64);
      readSync(descriptor, start);
      return start.every((byte) => byte === 0);
    } finally {
      closeSync(descriptor);
    }
  } catch {
    // A file that can't be read may hold something, as a folder may.
    return false;
  }
}
