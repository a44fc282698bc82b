import type { WorldGameMode } from '../../../bridge/records/worlds.ts';
import { readNbtFile, type NbtValue } from '../nbt.ts';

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
/** No date can lie later. */
const LATEST_MS = 8.64e15;

/** Null when the file can't be read. */
export async function readLevelDat(file: string): Promise<LevelDatSummary | null> {
  try {
    const data = (await readNbtFile(file, { depth: 2 })).get('Data');
    if (!(data instanceof Map)) return null;
    const levelName = data.get('LevelName');
    return {
      levelName: typeof levelName === 'string' ? levelName : '',
      lastPlayedMs: toTime(data.get('LastPlayed')),
      gameMode: GAME_MODES[Number(data.get('GameType'))] ?? 'survival',
      hardcore: data.get('hardcore') === 1,
    };
  } catch {
    // The world is still listed, by the name of its folder.
    return null;
  }
}

function toTime(value: NbtValue | undefined): number {
  const time = typeof value === 'bigint' ? Number(value) : value;
  const isTime = typeof time === 'number' && Number.isInteger(time) && time <= LATEST_MS;
  return isTime ? Math.max(0, time) : 0;
}
