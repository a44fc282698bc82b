import {
  fabricSlotGameTypes,
  getGameTypeFamily,
  isHiddenUntilPicked,
  listNonLocalGameTypes,
  moddedRemoteGameTypes,
  type GameType,
} from '../../../bridge/game-types.ts';
import type {
  ModdedVersionEntry,
  ModdedVersionList,
  VersionEntry,
  VersionManifest,
} from '../../../bridge/records/versions.ts';
import { compareVersionStrings } from '../../../bridge/version-compare.ts';
import { api } from '../../base/api.ts';

/** The versions of one mod loader. */
export interface ModdedVersionData {
  /** Versions of the game. */
  supportedVersions: string[];
  /** From a version of the game to the loader's builds for it. */
  versionsByMinecraft: ReadonlyMap<string, readonly ModdedVersionEntry[]>;
  /** The list could not be fetched. */
  unavailable?: boolean;
}

export type ModdedVersions = ReadonlyMap<GameType, ModdedVersionData>;

export interface AllVersionData {
  vanilla: VersionManifest;
  /** Versions on this machine that are neither official nor installed by the launcher. */
  local: VersionEntry[];
  modded: ModdedVersions;
}

export interface LoaderOption {
  id: GameType;
  name: string;
}

/** Fetches all version lists. A loader whose list can't be fetched is marked as `unavailable`. */
export async function fetchAllVersionData(): Promise<AllVersionData> {
  const [vanilla, local, ...modded] = await Promise.all([
    api.versions.getVanilla(),
    api.versions.getLocal(),
    ...moddedRemoteGameTypes().map(
      async (gameType) => [gameType, await fetchOrUnavailable(gameType)] as const,
    ),
  ]);
  const published = new Set(vanilla.versions.map(({ id }) => id));
  return {
    vanilla,
    // If a local version has the same id as an official one, only the official one is listed.
    local: local.filter(({ id }) => !published.has(id)),
    modded: new Map(modded),
  };
}

export async function fetchModdedVersions(gameType: GameType): Promise<ModdedVersionData> {
  return groupModdedVersions(await api.versions.getModded(gameType));
}

async function fetchOrUnavailable(gameType: GameType): Promise<ModdedVersionData> {
  try {
    return await fetchModdedVersions(gameType);
  } catch (error) {
    console.error(`Failed to fetch the versions of ${gameType}:`, error);
    return { supportedVersions: [], versionsByMinecraft: new Map(), unavailable: true };
  }
}

function groupModdedVersions({ supportedVersions, versions }: ModdedVersionList) {
  const versionsByMinecraft = Map.groupBy(versions, ({ minecraft }) => minecraft);
  return {
    supportedVersions:
      supportedVersions.length > 0
        ? supportedVersions
        : [...versionsByMinecraft.keys()].sort((a, b) => compareVersionStrings(b, a)),
    versionsByMinecraft,
  };
}

/** All loaders that can be picked, whatever versions of the game they support. */
export const LOADER_OPTIONS: readonly LoaderOption[] = listNonLocalGameTypes().map(
  ({ id, name }) => ({ id, name }),
);

/** Loaders that share one button, because each is for different versions of the game. */
const FABRIC_FAMILY: readonly GameType[] = fabricSlotGameTypes();

export function isFabricFamily(gameType: GameType): boolean {
  return FABRIC_FAMILY.includes(gameType);
}

export function fabricFamilyMemberFor(
  modded: ModdedVersions,
  minecraftVersion: string | undefined,
): GameType {
  if (!minecraftVersion) return 'fabric';
  return FABRIC_FAMILY.find((id) => supports(modded, id, minecraftVersion)) ?? 'fabric';
}

/** A loader stays on offer even if its list can't be fetched: the picker then says so. */
function isLoaderSelectable(
  gameType: GameType,
  modded: ModdedVersions,
  minecraftVersion: string | undefined,
): boolean {
  if (getGameTypeFamily(gameType) === 'vanilla') return true;
  const data = modded.get(gameType);
  if (data?.unavailable) return true;
  if (data && minecraftVersion) return supports(modded, gameType, minecraftVersion);
  return !isHiddenUntilPicked(gameType);
}

/** Returns the loaders to show as buttons: those that fit the version, and the selected one. */
export function loaderButtonsFor(
  options: readonly LoaderOption[],
  modded: ModdedVersions,
  minecraftVersion: string | undefined,
  selected: GameType,
): LoaderOption[] {
  const member = fabricFamilyMemberFor(modded, minecraftVersion);
  const memberOption = options.find(({ id }) => id === member);
  return options
    .filter(({ id }) => id === 'fabric' || !isFabricFamily(id))
    .map((option) => (option.id === 'fabric' && memberOption) || option)
    .filter(({ id }) => id === selected || isLoaderSelectable(id, modded, minecraftVersion));
}

function supports(modded: ModdedVersions, gameType: GameType, minecraftVersion: string): boolean {
  return modded.get(gameType)?.supportedVersions.includes(minecraftVersion) ?? false;
}
