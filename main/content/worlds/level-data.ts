import path from 'node:path';
import type { WorldGameMode } from '../../../bridge/records/worlds.ts';
import { statusOf } from '../../base/files/status.ts';
import { readNbtFile, type NbtCompound, type NbtValue } from '../nbt.ts';

/**
 * A folder with one of these files is a world. The second one is from the save before. The game reads
 * it if the first is damaged, or missing because the last save broke off.
 */
export const LEVEL_FILES: readonly string[] = ['level.dat', 'level.dat_old'];

/** What the game keeps of a world in its level file. */
export interface LevelDatSummary {
  /** Empty when unknown. */
  levelName: string;
  /** Milliseconds since the epoch, 0 when unknown. */
  lastPlayedMs: number;
  gameMode: WorldGameMode;
  hardcore: boolean;
}

export const UNKNOWN_LEVEL: LevelDatSummary = {
  levelName: '',
  lastPlayedMs: 0,
  gameMode: 'survival',
  hardcore: false,
};

const GAME_MODES: readonly WorldGameMode[] = ['survival', 'creative', 'adventure', 'spectator'];
/** The latest time that a `Date` can hold. */
const LATEST_MS = 8.64e15;

export async function isWorldFolder(folder: string): Promise<boolean> {
  const files = await Promise.all(LEVEL_FILES.map((name) => statusOf(path.join(folder, name))));
  return files.some(Boolean);
}

/** Null when no level file can be read. */
export async function readLevelDat(worldDir: string): Promise<LevelDatSummary | null> {
  const data = await readData(worldDir);
  if (!data) return null;
  const levelName = data.get('LevelName');
  return {
    levelName: typeof levelName === 'string' ? levelName : '',
    lastPlayedMs: toTime(data.get('LastPlayed')),
    gameMode: GAME_MODES[Number(data.get('GameType'))] ?? 'survival',
    hardcore: (data.get('hardcore') ?? (await readNewHardcore(worldDir))) === 1,
  };
}

/**
 * The number of the version that saved the world last, 0 for those from before 1.9. Null when no level
 * file can be read.
 */
export async function readDataVersion(worldDir: string): Promise<number | null> {
  const data = await readData(worldDir);
  return data && Number(data.get('DataVersion') ?? 0);
}

/**
 * Returns the value from where the game keeps it since 26.1, one level deeper. Reading that deep can
 * fail on the data of mods, so it is done for this value alone: the world then still has its name.
 */
async function readNewHardcore(worldDir: string): Promise<NbtValue | undefined> {
  const settings = (await readData(worldDir, { depth: 3 }))?.get('difficulty_settings');
  return settings instanceof Map ? settings.get('hardcore') : undefined;
}

async function readData(worldDir: string, { depth } = { depth: 2 }): Promise<NbtCompound | null> {
  for (const name of LEVEL_FILES) {
    const file = path.join(worldDir, name);
    const root = await readNbtFile(file, { depth }).catch(() => undefined);
    const data = root?.get('Data');
    if (data instanceof Map) return data;
  }
  return null;
}

function toTime(value: NbtValue | undefined): number {
  const time = typeof value === 'bigint' ? Number(value) : value;
  const isTime = typeof time === 'number' && Number.isInteger(time) && time <= LATEST_MS;
  return isTime ? Math.max(0, time) : 0;
}
