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
/** A shader's settings are in a text file beside the shader, with the same name. */
const SHADER_SETTINGS = /^shaderpacks\/[^/]+\.txt$/i;

/** A file of the pack's old version, in its present state. */
type PlacedFile = Pick<ContentItem, 'filePath' | 'enabled' | 'packEnabled'> & Partial<ProjectRef>;

/**
 * An instance in which a pack is installed or updated. Knows which files there come from the pack's
 * old version, and which are the player's own.
 */
export class PackedInstance {
  readonly folder: string;
  /** For files that the player got elsewhere: their projects on the pack's platform, by path. */
  readonly projectOf: ReadonlyMap<string, ProjectRef>;
  /** The pack's old version. */
  readonly versionId: string | undefined;
  /** The old version's files, except mods that were moved to a folder such as "mods/old". */
  readonly packItems: readonly ContentItem[];
  readonly playersItems: readonly ContentItem[];
  /** `playersItems` without spares, such as mods in "mods/old" or disabled copies of pack mods. */
  readonly playersChoice: readonly ContentItem[];
  /** Files that were copied into the instance from the old version's archive. */
  readonly oldOverrides: readonly string[];
  /** The paths and projects of `playersChoice`: a mod's new version may have another path. */
  readonly #players: ReadonlySet<string>;
  /** Paths and projects of the player's files that can replace a file that can't be downloaded. */
  readonly #standIns: ReadonlySet<string>;
  /** Paths of mods in folders like "mods/old", and of the player's spare copies of pack files. */
  readonly #spares: ReadonlySet<string>;
  /** Whether the player wants a file on, by its path or project. Undefined if that is unknown. */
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
    // The manifest may list files of the pack's archive as the player's. `playersItems` omits them.
    const overrides = new Set(this.oldOverrides.flatMap((filePath) => this.#keysOf(filePath)));
    const isAside = (item: ContentItem) => isKeptAside(game, item);
    const isOfPack = ({ origin }: ContentItem) => origin === 'modpack';
    this.packItems = content.filter((item) => isOfPack(item) && !isAside(item));
    this.playersItems = content.filter((item) =>
      isOfPack(item)
        ? isAside(item)
        : !this.#keysOf(item.filePath).some((key) => overrides.has(key)),
    );
    // A mod that the player uses replaces the pack's copy: the game can't load both.
    const ofPack = new Set(this.packItems.flatMap((item) => this.#namesOf(item.filePath, item)));
    const isModInUse = ({ contentType, enabled }: ContentItem) => contentType === 'mod' && enabled;
    const isSpare = (item: ContentItem) =>
      isAside(item) || (!isModInUse(item) && allNamesOf(item).some((name) => ofPack.has(name)));
    const spares = this.playersItems.filter(isSpare);
    // A spare file that came with the pack isn't protected: the new version may replace it.
    const kept = spares.filter((item) => !isOfPack(item));
    this.#spares = new Set(kept.map(({ filePath }) => pathKey(filePath)));
    this.playersChoice = this.playersItems.filter((item) => !spares.includes(item));
    this.#players = new Set(this.playersChoice.flatMap(allNamesOf));
    // If the pack's file can't be downloaded, any copy that the player has in use can replace it.
    const inUse = this.playersItems.filter((item) => item.enabled && !isAside(item));
    this.#standIns = new Set([...this.playersChoice, ...inUse].flatMap(allNamesOf));
    // A file that the player has downloaded for the pack stays switched on or off, as it is now.
    const found = this.playersChoice.flatMap(({ filePath, enabled }) =>
      this.#keysOf(filePath).map((key) => [key, enabled] as const),
    );
    const placed = [...this.packItems, ...this.#placedOverrides()];
    // Later entries win: existing files count more than the missing ones in `awayFromModpack`.
    const choices = [awayFromModpack, placed].flatMap((files) => this.#choicesIn(files));
    this.#switched = new Map([...found, ...choices]);
  }

  /**
   * Whether a pack must leave a path alone. This protects the player's content, existing worlds,
   * and files that already hold his key bindings, servers or maps.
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
   * Returns a pack's files, except where the player has his own. A file that he has downloaded for
   * the pack doesn't count as his own, so it is returned too. So is a file that he has deleted: the
   * pack's new version may need it, and the preview of the update lists it.
   */
  choose(files: readonly PackFile[]): PackFile[] {
    const named = files.map((file) => this.#asFetched(file));
    return named.filter((file) => {
      const isChosen =
        this.isPlayers(this.placeOf(file)) ||
        this.#namesOf(file.path, file).some((name) => this.#players.has(name));
      return !isChosen || this.isFound(file.path, file.hashes);
    });
  }

  /** Returns the file's path, with ".disabled" if it is off: the player decides, else the pack. */
  placeOf({ path: filePath, enabled, ...ref }: PackFileState & Partial<ProjectRef>): string {
    if (this.#switched.size === 0) return pathWhen(enabled, filePath);
    const choices = this.#switchNamesOf(filePath, ref).map((name) => this.#switched.get(name));
    return pathWhen(choices.find((choice) => choice !== undefined) ?? enabled, filePath);
  }

  /** Where a file of the pack lies, even if it was turned on or off; undefined if it is gone. */
  find(filePath: string): string | undefined {
    return possiblePaths(filePath).find(
      (place) => !this.#spares.has(pathKey(place)) && existsSync(path.join(this.folder, place)),
    );
  }

  /**
   * Whether this exact file of a pack was found on disk. The player may have downloaded it for the
   * pack, or an interrupted installation may have left it there.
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

  /** Returns the instance's copy of a file that its platform no longer knows, if there is one. */
  findLost({ source, versionId }: LostFile): ContentItem | undefined {
    return this.packItems.find(
      (item) => item.source === source && item.versionId === versionId && this.find(item.filePath),
    );
  }

  /** Whether the player has something that can stand in for a file that can't be downloaded. */
  hasOwnVersion({
    source,
    projectId,
    name,
    path: filePath,
  }: Partial<LostFile & PackFile>): boolean {
    if (projectId && this.#standIns.has(`${source}:${projectId}`)) return true;
    // If the player has his copy from another website, only its name shows what it is.
    return this.playersChoice.some(
      (item) =>
        item.name.toLowerCase() === name?.toLowerCase() ||
        (filePath && versionlessKey(item.filePath) === versionlessKey(filePath)),
    );
  }

  /**
   * Gives a file without a URL the name that it has in the instance. The player fetches such files
   * himself, and his browser adds "(1)" to the name of a second download.
   */
  #asFetched(file: PackFile): PackFile {
    const sha1 = file.hashes.sha1?.toLowerCase();
    if (file.urls.length > 0 || !sha1) return file;
    const copies = [...this.packItems, ...this.playersItems]
      .filter(
        ({ filePath, fileHash }) =>
          fileHash.sha1?.toLowerCase() === sha1 &&
          path.posix.dirname(filePath) === path.posix.dirname(file.path),
      )
      .map(({ filePath }) => pathWhen(true, filePath));
    const [copy = file.path] = copies;
    return copies.includes(file.path) ? file : { ...file, path: copy };
  }

  #isInWorld(filePath: string): boolean {
    const [folder = '', world = '', ...rest] = filePath.split('/');
    if (rest.length === 0 || !this.#isSame(folder, 'saves')) return false;
    return existsSync(path.join(this.folder, folder, world));
  }

  #isWrittenByGame(filePath: string): boolean {
    const [start = '', ...rest] = filePath.split('/');
    if (rest.length === 0) return WRITTEN_BY_GAME.some((name) => this.#isSame(start, name));
    // `#isSame` would read from the disk, which is slow if a pack has thousands of files.
    return MAP_FOLDERS.some((folder) => isSamePath(start, folder));
  }

  #isSame(a: string, b: string): boolean {
    return isSameFile(path.join(this.folder, a), path.join(this.folder, b));
  }

  /** Leaves out settings files that nobody has switched off: there may be thousands of them. */
  #placedOverrides(): PlacedFile[] {
    return this.oldOverrides.flatMap((filePath) => {
      const place = this.find(filePath);
      const isPlain = place === filePath && !isArchive(place) && !isSwitchedOff(place);
      if (!place || isPlain) return [];
      return { filePath, enabled: !isSwitchedOff(place), packEnabled: !isSwitchedOff(filePath) };
    });
  }

  /**
   * Returns for each name of a file whether the player has switched it on or off; undefined if he
   * hasn't. If `packEnabled` is unknown, the file's present state counts as his choice.
   */
  #choicesIn(files: readonly PlacedFile[]): [name: string, choice: boolean | undefined][] {
    const named = files.flatMap(({ filePath, enabled, packEnabled, ...ref }) => {
      const choice = enabled === packEnabled ? undefined : enabled;
      // The project of the pack's new file may be unknown. Then only names made without it match.
      const names = [ref, {}].flatMap((each) => this.#switchNamesOf(filePath, each));
      return names.map((name) => ({ name, choice }));
    });
    return [...Map.groupBy(named, ({ name }) => name)].map(([name, sharing]) => {
      const [choice, ...others] = new Set(sharing.map((each) => each.choice));
      return [name, others.length > 0 ? undefined : choice];
    });
  }

  /**
   * Returns names by which a file is recognised in another version of the pack, the surest first. A
   * project may have several files, so a mod's first name joins the project and the file name.
   */
  #switchNamesOf(filePath: string, ref: Partial<ProjectRef>): string[] {
    const names = this.#namesOf(filePath, ref);
    if (!isArchive(filePath)) return names;
    return [`${ref.projectId ?? ''}:${versionlessKey(filePath)}`, ...names];
  }

  #namesOf(filePath: string, { source, projectId }: Partial<ProjectRef> = {}): string[] {
    return [...this.#keysOf(filePath), projectId ? `${source}:${projectId}` : []].flat();
  }

  /** Returns the path's key and the id of its file, since several paths can lead to one file. */
  #keysOf(filePath: string): string[] {
    const identityAt = (place: string) => identityOf(path.join(this.folder, place));
    const identity = identityAt(filePath) ?? identityAt(switchedPath(filePath)) ?? [];
    return [contentKey(filePath), identity].flat();
  }
}

/** A power cut can leave a file empty or, on Windows, full of zeros. */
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
    // What can't be read, such as a folder, may hold something.
    return false;
  }
}
