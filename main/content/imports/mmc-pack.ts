import type { GameType } from '../../../bridge/game-types.ts';
import type { ImportReason } from '../../../bridge/records/launcher-import.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { MAX_TEXT_LENGTH } from '../packs/pack-document.ts';

/** The file "mmc-pack.json": what an instance of MultiMC or Prism Launcher is made of. */
export interface MmcPack {
  components: MmcComponent[];
}

export interface MmcComponent {
  uid: string;
  version?: string;
  /** The version that the other launcher last used for the component. */
  cachedVersion?: string;
  /** The component is there only because another one needs it. */
  dependencyOnly?: boolean;
}

/** Whether and as what an instance can be imported. */
export interface MmcAnalysis {
  /** Empty when there is none. */
  mcVersion: string;
  gameType: GameType;
  loaderVersion?: string;
  /** The instance runs a version that only the other launcher can describe. */
  needsReconstruction: boolean;
  /** Why it can't be imported. */
  reason?: Extract<ImportReason, 'no-version' | 'unknown-loader'>;
}

const LOADERS: Record<string, GameType> = {
  'net.fabricmc.fabric-loader': 'fabric',
  'org.quiltmc.quilt-loader': 'quilt',
  'net.neoforged': 'neoforge',
  'net.minecraftforge': 'forge',
};
const UNSUPPORTED_LOADER = 'com.mumfrey.liteloader';
const KNOWN = new Set([
  'net.minecraft',
  'org.lwjgl',
  'org.lwjgl3',
  'net.fabricmc.intermediary',
  'org.quiltmc.hashed',
  ...Object.keys(LOADERS),
  UNSUPPORTED_LOADER,
]);
const JAR_MOD = /^(?:custom|org\.multimc)\.jarmod\./;

/** Leaves out the components that the player has switched off. */
export function parseMmcPack(text: string): MmcPack {
  const pack: unknown = JSON.parse(text);
  const { formatVersion, components } = isJsonObject(pack) ? pack : {};
  if (formatVersion !== 1) {
    throw new Error(`Unsupported mmc-pack format version: ${String(formatVersion)}`);
  }
  if (!Array.isArray(components)) throw new Error('Invalid mmc-pack.json: missing components');
  // Leaves out repetitions: a component repeated a million times would take forever to read.
  const known = new Set<string>();
  const isNew = ({ uid }: MmcComponent): boolean => {
    // On some disks, ids that differ only in letter case name the same patch file.
    const key = uid.toLowerCase();
    return !known.has(key) && Boolean(known.add(key));
  };
  return { components: components.flatMap(readComponent).filter(isNew) };
}

/** The version that the instance asks for, or else the one that the other launcher last used. */
export function componentVersion({ version, cachedVersion }: MmcComponent): string | undefined {
  return version?.trim() || cachedVersion?.trim() || undefined;
}

/** The id of a jar mod (an archive that is laid over the game's own jar) without its prefix. */
export function jarModKey({ uid }: MmcComponent): string | undefined {
  return JAR_MOD.test(uid) ? uid.replace(JAR_MOD, '') : undefined;
}

function isCustomComponent(component: MmcComponent): boolean {
  return !KNOWN.has(component.uid) && jarModKey(component) === undefined;
}

/** Returns the pack's custom client if there is one, or else its first jar mod. */
export function findOwnClient({ components }: MmcPack): MmcComponent | undefined {
  return (
    components.find(isCustomComponent) ?? components.find((each) => jarModKey(each) !== undefined)
  );
}

export function analyzeMmcComponents({ components }: MmcPack): MmcAnalysis {
  const game = components.find(({ uid }) => uid === 'net.minecraft');
  const mcVersion = (game && componentVersion(game)) ?? '';
  const vanilla = { mcVersion, gameType: 'vanilla', needsReconstruction: false } as const;
  if (!mcVersion) return { ...vanilla, reason: 'no-version' };
  const isCustom = components.some((each) => isCustomComponent(each) && !each.dependencyOnly);
  if (isCustom) return { ...vanilla, needsReconstruction: true };

  const loader = components.find(({ uid }) => Object.hasOwn(LOADERS, uid));
  const loaderVersion = loader?.version?.trim();
  const needsReconstruction = components.some((each) => jarModKey(each) !== undefined);
  if (loader) {
    return {
      mcVersion,
      gameType: LOADERS[loader.uid]!,
      ...(loaderVersion && { loaderVersion }),
      needsReconstruction,
    };
  }
  const isRefused =
    !needsReconstruction && components.some(({ uid }) => uid === UNSUPPORTED_LOADER);
  return { ...vanilla, needsReconstruction, ...(isRefused && { reason: 'unknown-loader' }) };
}

export function importRefusalMessage(reason: NonNullable<MmcAnalysis['reason']>): string {
  return reason === 'no-version'
    ? 'The pack has no Minecraft version'
    : 'The pack uses an unsupported modloader';
}

function readComponent(value: unknown): MmcComponent[] {
  if (!isJsonObject(value) || typeof value.uid !== 'string' || value.disabled === true) return [];
  const { uid, version, cachedVersion, dependencyOnly } = value;
  const short = (text: string): string => text.slice(0, MAX_TEXT_LENGTH);
  return [
    {
      uid: short(uid),
      ...(typeof version === 'string' && { version: short(version) }),
      ...(typeof cachedVersion === 'string' && { cachedVersion: short(cachedVersion) }),
      dependencyOnly: dependencyOnly === true,
    },
  ];
}
