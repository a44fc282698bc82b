import type { ContentType, Project } from './records/content.ts';

/** The loaders whose `GameTypeFamily` is "installer". */
export type InstallerLoader = 'forge' | 'neoforge';

/** What an instance runs: the plain game, a mod loader, OptiFine, LiteLoader or a custom client. */
export type GameType =
  | InstallerLoader
  | 'vanilla'
  | 'fabric'
  | 'legacy-fabric'
  | 'babric'
  | 'ornithe'
  | 'quilt'
  | 'optifine'
  | 'liteloader'
  | 'custom';

/**
 * Where the versions of a type come from: the game's own version list, a Fabric-style metadata
 * service, a loader's installer, or nowhere but this machine.
 */
export type GameTypeFamily = 'vanilla' | 'fabric-meta' | 'installer' | 'local';

export interface GameTypeInfo {
  readonly id: GameType;
  readonly name: string;
  readonly description: string;
  /** Style classes of the pages. */
  readonly badgeColor: string;
  readonly iconColor: string;
  readonly family: GameTypeFamily;
  /** Of the types with this flag, pickers offer only the one that suits the game version. */
  readonly fabricSlot: boolean;
  /** Pickers hide this type until the player picks a game version that it supports. */
  readonly hiddenUntilPicked?: boolean;
  readonly modsInstallable: boolean;
  /** Content for any of these loaders suits this type. Quilt, for example, also runs Fabric mods. */
  readonly contentLoaders: readonly string[];
  readonly contentProjectTypes: readonly ContentType[];
  /** The loader's name in modpack files. */
  readonly packLoaderId?: string;
  /** Beginnings of library coordinates, in lower case, that give the type away. */
  readonly mavenSignatures: readonly string[];
  /** Parts of a version id, in lower case, that give the type away. */
  readonly idHints: readonly string[];
}

/** All game types, in the order in which pickers show them. */
export const GAME_TYPES: readonly GameTypeInfo[] = [
  {
    id: 'vanilla',
    name: 'Vanilla',
    description: 'Standard Minecraft',
    badgeColor: 'text-green-400',
    iconColor: 'text-green-400',
    family: 'vanilla',
    fabricSlot: false,
    modsInstallable: false,
    contentLoaders: [],
    contentProjectTypes: [],
    mavenSignatures: [],
    idHints: [],
  },
  {
    id: 'fabric',
    name: 'Fabric',
    description: 'Lightweight mod loader',
    badgeColor: 'text-amber-400',
    iconColor: 'text-amber-200',
    family: 'fabric-meta',
    fabricSlot: true,
    modsInstallable: true,
    contentLoaders: ['fabric'],
    contentProjectTypes: ['mod', 'modpack'],
    packLoaderId: 'fabric',
    mavenSignatures: ['net.fabricmc:fabric-loader'],
    idHints: ['fabric'],
  },
  {
    id: 'legacy-fabric',
    name: 'Legacy Fabric',
    description: 'Fabric for older versions',
    badgeColor: 'text-amber-400',
    iconColor: 'text-amber-200',
    family: 'fabric-meta',
    fabricSlot: true,
    modsInstallable: true,
    contentLoaders: ['legacy-fabric', 'fabric'],
    contentProjectTypes: ['mod'],
    packLoaderId: 'legacy-fabric',
    mavenSignatures: ['net.legacyfabric:'],
    idHints: [],
  },
  {
    id: 'babric',
    name: 'Babric',
    description: 'Fabric for Beta 1.7.3',
    badgeColor: 'text-amber-400',
    iconColor: 'text-amber-200',
    family: 'fabric-meta',
    fabricSlot: true,
    modsInstallable: true,
    contentLoaders: ['babric', 'fabric'],
    contentProjectTypes: ['mod'],
    packLoaderId: 'babric',
    mavenSignatures: ['babric:'],
    idHints: [],
  },
  {
    id: 'ornithe',
    name: 'Ornithe',
    description: 'Fabric for ancient versions',
    badgeColor: 'text-amber-400',
    iconColor: 'text-amber-200',
    family: 'fabric-meta',
    fabricSlot: false,
    hiddenUntilPicked: true,
    modsInstallable: true,
    contentLoaders: ['ornithe'],
    contentProjectTypes: ['mod'],
    mavenSignatures: ['net.ornithemc:'],
    idHints: ['ornithe'],
  },
  {
    id: 'forge',
    name: 'Forge',
    description: 'Popular mod platform',
    badgeColor: 'text-blue-600',
    iconColor: 'text-blue-600',
    family: 'installer',
    fabricSlot: false,
    modsInstallable: true,
    contentLoaders: ['forge'],
    contentProjectTypes: ['mod', 'modpack'],
    packLoaderId: 'forge',
    // Until Minecraft 1.6, Forge's library had the second name.
    mavenSignatures: ['net.minecraftforge:forge', 'net.minecraftforge:minecraftforge'],
    idHints: ['forge'],
  },
  {
    id: 'neoforge',
    name: 'NeoForge',
    description: 'Modern fork of Forge',
    badgeColor: 'text-orange-400',
    iconColor: 'text-orange-400',
    family: 'installer',
    fabricSlot: false,
    modsInstallable: true,
    contentLoaders: ['neoforge'],
    contentProjectTypes: ['mod', 'modpack'],
    packLoaderId: 'neoforge',
    mavenSignatures: [
      'net.neoforged:neoforge',
      'net.neoforged.fancymodloader:',
      'net.neoforged:forge',
    ],
    idHints: ['neoforge'],
  },
  {
    id: 'quilt',
    name: 'Quilt',
    description: 'Fork of Fabric',
    badgeColor: 'text-purple-400',
    iconColor: 'text-purple-400',
    family: 'fabric-meta',
    fabricSlot: false,
    modsInstallable: true,
    contentLoaders: ['quilt', 'fabric'],
    contentProjectTypes: ['mod', 'modpack'],
    packLoaderId: 'quilt',
    mavenSignatures: ['org.quiltmc:quilt-loader'],
    idHints: ['quilt'],
  },
  {
    id: 'optifine',
    name: 'OptiFine',
    description: 'Standalone OptiFine client',
    badgeColor: 'text-yellow-400',
    iconColor: 'text-yellow-400',
    family: 'local',
    fabricSlot: false,
    modsInstallable: false,
    contentLoaders: ['optifine', 'forge'],
    contentProjectTypes: ['shader'],
    mavenSignatures: ['optifine:'],
    idHints: ['optifine'],
  },
  {
    id: 'liteloader',
    name: 'LiteLoader',
    description: 'Lightweight mod system',
    badgeColor: 'text-cyan-400',
    iconColor: 'text-cyan-400',
    family: 'local',
    fabricSlot: false,
    modsInstallable: false,
    contentLoaders: ['liteloader'],
    contentProjectTypes: ['mod'],
    packLoaderId: 'liteloader',
    mavenSignatures: ['com.mumfrey:liteloader'],
    idHints: ['liteloader'],
  },
  {
    id: 'custom',
    name: 'Custom',
    description: 'Custom client',
    badgeColor: 'text-zinc-400',
    iconColor: 'text-zinc-400',
    family: 'local',
    fabricSlot: false,
    modsInstallable: false,
    contentLoaders: [],
    contentProjectTypes: [],
    mavenSignatures: [],
    idHints: [],
  },
];

const BY_ID: ReadonlyMap<string, GameTypeInfo> = new Map(GAME_TYPES.map((type) => [type.id, type]));

export const GAME_TYPE_BY_PACK_LOADER: ReadonlyMap<string, GameType> = new Map(
  GAME_TYPES.flatMap((type) => (type.packLoaderId ? [[type.packLoaderId, type.id]] : [])),
);

/** `id` may be any text, since ids also come from stored files. */
export function getGameType(id: string): GameTypeInfo | undefined {
  return BY_ID.get(id);
}

export function getGameTypeFamily(id: string): GameTypeFamily | undefined {
  return BY_ID.get(id)?.family;
}

export function hasVersionSource(id: string): boolean {
  const family = getGameTypeFamily(id);
  return family !== undefined && family !== 'local';
}

export function isFabricMetaGameType(id: string): boolean {
  return getGameTypeFamily(id) === 'fabric-meta';
}

export function isInstallerLoader(id: string): id is InstallerLoader {
  return getGameTypeFamily(id) === 'installer';
}

export function isHiddenUntilPicked(id: string): boolean {
  return BY_ID.get(id)?.hiddenUntilPicked === true;
}

export function listNonLocalGameTypes(): GameTypeInfo[] {
  return GAME_TYPES.filter((type) => type.family !== 'local');
}

export function moddedRemoteGameTypes(): GameType[] {
  return listNonLocalGameTypes()
    .filter((type) => type.family !== 'vanilla')
    .map((type) => type.id);
}

export function gameTypesForProjectType(projectType: ContentType): GameTypeInfo[] {
  return GAME_TYPES.filter((type) => type.contentProjectTypes.includes(projectType));
}

export function fabricSlotGameTypes(): GameType[] {
  return GAME_TYPES.filter((type) => type.fabricSlot).map((type) => type.id);
}

/** With `forInstall`, a type that can't take mods has no loaders. */
export function contentLoadersFor(id: string, { forInstall = false } = {}): string[] {
  const type = BY_ID.get(id);
  if (!type || (forInstall && !type.modsInstallable)) return [];
  return [...type.contentLoaders];
}

/** Adds Forge to NeoForge in Minecraft 1.20.1, where NeoForge still runs mods for Forge. */
export function withLoadersInCommon(loaders: readonly string[], gameVersion?: string): string[] {
  const names = new Set(loaders.map((loader) => loader.toLowerCase()));
  const runsForge = gameVersion === '1.20.1' && names.has('neoforge') && !names.has('forge');
  return runsForge ? [...loaders, 'forge'] : [...loaders];
}

/** A mod's file that names no loader is for Forge, like nearly all mods before Minecraft 1.14. */
export function modFileLoaders(named: readonly string[]): string[] {
  return named.length > 0 ? [...named] : ['forge'];
}

/**
 * Returns the type of one version, which may differ from its project's. On Modrinth, a mod may also
 * come as a data pack, and a shader as a resource pack for the plain game or for the mod Canvas.
 */
export function contentTypeOf(
  { type }: Pick<Project, 'type'>,
  { loaders }: { loaders: readonly string[] },
): ContentType {
  const areAll = (names: readonly string[]): boolean =>
    loaders.length > 0 && loaders.every((loader) => names.includes(loader));
  if (type === 'mod' && areAll(['datapack'])) return 'datapack';
  return type === 'shader' && areAll(['vanilla', 'canvas']) ? 'resourcepack' : type;
}

const FOR_VANILLA: ReadonlySet<ContentType> = new Set(['resourcepack', 'datapack', 'world']);

/** Whether the game loads content of this type. "optifine" is OptiFine without a mod loader. */
export function takesContent({ gameType }: { gameType: GameType }, type: ContentType): boolean {
  if (gameType === 'optifine') return type !== 'mod';
  return gameType !== 'vanilla' || FOR_VANILLA.has(type);
}

// Versions of these types also contain Fabric's own loader library, so Fabric is checked later.
const FABRIC_DERIVED: readonly GameType[] = ['legacy-fabric', 'babric', 'ornithe'];
const BY_LIBRARY: readonly GameType[] = ['fabric', 'quilt', 'forge', 'neoforge', 'liteloader'];
// In this order: "neoforge" contains "forge", and OptiFine's ids may name the loader it was built for.
const BY_VERSION_ID: readonly GameType[] = [
  'optifine',
  'liteloader',
  'quilt',
  'ornithe',
  'fabric',
  'neoforge',
  'forge',
];

export function detectGameTypeFromLibraries(coordinates: readonly string[]): GameType | undefined {
  const names = coordinates.map((coordinate) => coordinate.toLowerCase());
  const marks = (id: GameType, name: string) =>
    BY_ID.get(id)?.mavenSignatures.some((signature) => name.startsWith(signature));

  const derived = FABRIC_DERIVED.find((id) => names.some((name) => marks(id, name)));
  if (derived) return derived;

  for (const name of names) {
    const found = BY_LIBRARY.find((id) => marks(id, name));
    if (found) return found;
  }
  // OptiFine comes last: where it runs on a loader, the version is of that loader's type.
  return names.some((name) => marks('optifine', name)) ? 'optifine' : undefined;
}

/** The game type that a version id such as "fabric-loader-0.16.0-1.21" gives away. */
export function gameTypeFromVersionId(versionId: string): GameType | undefined {
  const id = versionId.toLowerCase();
  return BY_VERSION_ID.find((type) => BY_ID.get(type)?.idHints.some((hint) => id.includes(hint)));
}
