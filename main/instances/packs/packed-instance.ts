import { existsSync, statSync } from 'node:fs';
import path from 'node:path';
import type { ContentItem, ContentManifest } from '../../../bridge/records/content.ts';
import { pathWhen } from '../../../bridge/switched-off.ts';
import { pathKey } from '../../base/files/safe-paths.ts';
import { contentFolderType } from '../../content/manager/content-folders.ts';
import { OPTION_FILES, SERVER_FILES } from '../../content/player-files.ts';
import type { PackFileState } from '../../content/packs/pack-document.ts';
import type { ProjectRef } from '../../content/platforms/project-lookup.ts';
import type { PackFile } from './modpack.ts';

const WRITTEN_BY_GAME: ReadonlySet<string> = new Set([...OPTION_FILES, ...SERVER_FILES]);

/**
 * An instance that gets a version of a pack: what the version before it left there, and what is the
 * player's own. A new instance has neither.
 */
export class PackedInstance {
  readonly folder: string;
  /** The version before. */
  readonly versionId: string | undefined;
  /** Of the version before. */
  readonly packItems: readonly ContentItem[];
  readonly playersItems: readonly ContentItem[];
  /** Files that the version before held itself. */
  readonly oldOverrides: readonly string[];
  /** By all names that a thing has in whatever version. */
  readonly #players: ReadonlySet<string>;
  readonly #before: ReadonlyMap<string, ContentItem>;

  /** `projectOf` tells what the pack's platform calls what the player has from elsewhere. */
  constructor(
    folder: string,
    { content, modpackLink, awayFromModpack = [] }: ContentManifest,
    projectOf: ReadonlyMap<string, ProjectRef> = new Map(),
  ) {
    const allNamesOf = (item: ContentItem): string[] => [
      ...namesOf(item),
      ...namesOf({ ...item, ...projectOf.get(item.filePath) }),
    ];
    this.folder = folder;
    this.versionId = modpackLink?.versionId;
    this.oldOverrides = modpackLink?.overrideFiles ?? [];
    // Whoever compared the manifest with the disk took them for the player's.
    const overrides = new Set(this.oldOverrides.map(keyOf));
    this.packItems = content.filter(({ origin }) => origin === 'modpack');
    this.playersItems = content.filter(
      ({ origin, filePath }) => origin !== 'modpack' && !overrides.has(keyOf(filePath)),
    );
    // A switched-off copy of what the pack has in use is no choice of another version.
    const inUse = new Set(this.packItems.filter(({ enabled }) => enabled).flatMap(namesOf));
    const isSpare = (item: ContentItem) =>
      !item.enabled && allNamesOf(item).some((name) => inUse.has(name));
    this.#players = new Set(this.playersItems.filter((item) => !isSpare(item)).flatMap(allNamesOf));
    this.#before = new Map(
      [...awayFromModpack, ...this.packItems].flatMap((item) =>
        namesOf(item).map((name) => [name, item] as const),
      ),
    );
  }

  /**
   * Whether a pack must leave a path alone: the player's content, all worlds that are there, and what
   * by now holds his own keys or servers.
   */
  isPlayers(filePath: string): boolean {
    if (WRITTEN_BY_GAME.has(filePath)) return this.hasSettings(filePath);
    return this.#players.has(keyOf(filePath)) || this.#isInWorld(filePath);
  }

  /**
   * Whether a path holds settings, which a repair leaves as the player has made them. Empty files are
   * what a power cut leaves.
   */
  hasSettings(filePath: string): boolean {
    if (contentFolderType(filePath)) return false;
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
      const names = namesOf({ ...file, filePath: file.path });
      const isChosen = this.isPlayers(file.path) || names.some((name) => this.#players.has(name));
      if (isChosen && !this.#isFound(file)) return [];
      const before = names.map((name) => this.#before.get(name)).find(Boolean);
      return before ? { ...file, enabled: before.enabled } : file;
    });
  }

  /** Where a file of the pack goes. One that is there stays switched on or off. */
  placeOf({ path: filePath, enabled }: PackFileState): string {
    const place = path.join(this.folder, filePath);
    const isOn = existsSync(place) || (enabled && !existsSync(pathWhen(false, place)));
    return isOn ? filePath : pathWhen(false, filePath);
  }

  /**
   * Whether the very file of a pack was found lying there: the player has fetched it for the pack, or
   * an installation broke off. Nobody knows of a found file for which versions it is.
   */
  #isFound({ path: filePath, hashes: { sha1 } }: PackFile): boolean {
    return this.playersItems.some(
      ({ gameVersions, fileHash, ...item }) =>
        keyOf(item.filePath) === keyOf(filePath) &&
        fileHash.sha1 !== undefined &&
        fileHash.sha1 === sha1?.toLowerCase() &&
        gameVersions.length === 0,
    );
  }

  #isInWorld(filePath: string): boolean {
    const [folder = '', world = '', ...rest] = filePath.split('/');
    if (folder.toLowerCase() !== 'saves' || rest.length === 0) return false;
    return existsSync(path.join(this.folder, folder, world));
  }
}

function namesOf({
  source,
  projectId,
  filePath,
}: Pick<ContentItem, 'source' | 'projectId' | 'filePath'>): string[] {
  return [...(projectId ? [`${source}:${projectId}`] : []), keyOf(filePath)];
}

/** Equal for a file that is switched on and off. */
function keyOf(filePath: string): string {
  return pathKey(pathWhen(true, filePath));
}
