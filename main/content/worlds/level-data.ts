import type { WorldGameMode } from '../../../bridge/records/worlds.ts';
import { readNbtFile, type NbtCompound, type NbtValue } from '../nbt.ts';

/** What the game keeps of a world in its file "level.dat". */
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

/** Null when the file can't be read. */
export async function readLevelDat(file: string): Promise<LevelDatSummary | null> {
  const data = await readData(file);
  if (!data) return null;
  const levelName = data.get('LevelName');
  return {
    levelName: typeof levelName === 'string' ? levelName : '',
    lastPlayedMs: toTime(data.get('LastPlayed')),
    gameMode: GAME_MODES[Number(data.get('GameType'))] ?? 'survival',
    hardcore: data.get('hardcore') === 1,
  };
}

/**
 * The number of the version that saved the world last, 0 for those from before 1.9. Null when the file
 * can't be read.
 */
export async function readDataVersion(file: string): Promise<number | null> {
  const data = await readData(file);
  return data && Number(data.get('DataVersion') ?? 0);
}

async function readData(file: string): Promise<NbtCompound | null> {
  const root = await readNbtFile(file, { depth: 2 }).catch(() => undefined);
  const data = root?.get('Data');
  return data instanceof Map ? data : null;
}

function toTime(value: NbtValue | undefined): number {
  const time = typeof value === 'bigint' ? Number(value) : value;
  const isTime = typeof time === 'number' && Number.isInteger(time) && time <= LATEST_MS;
  return isTime ? Math.max(0, time) : 0;
}
