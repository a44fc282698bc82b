import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { QuickplayType } from '../../../bridge/records/quickplay.ts';
import { errorCode } from '../../base/errors.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';
import { toQuickplayType } from './quickplay-file.ts';

const log = createLogger('Quickplay');

const MARKER_SUFFIX = '.mcqpl';
const RESULT_SUFFIX = '.json';

/** What the launcher notes when a game starts. The game notes what is played in another file. */
interface QuickplayRunMarker {
  /** The instance's id. */
  configId: string;
  epochLastPlayedTimeMs: number;
  quickPlayFileId: string;
  /** The account that started the game. The player may have switched accounts since. */
  accountKey?: string;
  server?: UnlistedServer;
}

/**
 * A server that the game joins when it starts, and that isn't in the game's own list of servers.
 * The game notes the same name for all such servers, so the launcher notes the right one.
 */
export interface UnlistedServer {
  address: string;
  name: string;
}

/** The world or server that a run entered first. */
export interface QuickplayRun {
  id: string;
  type: QuickplayType;
  name?: string;
  /** The instance's id. */
  configId: string | null;
  gamemode?: string;
  /** Missing for a run that an older launcher began. */
  accountKey?: string;
}

/** Writes a run's marker. Returns the path of the file in which the game notes what is played. */
export async function beginQuickplayRun(
  folder: string,
  run: Pick<QuickplayRunMarker, 'configId' | 'accountKey' | 'server'>,
  now: number,
): Promise<string> {
  await mkdir(folder, { recursive: true });
  // Another game may have been started in the same millisecond.
  for (let stamp = now; ; stamp++) {
    const marker: QuickplayRunMarker = {
      ...run,
      epochLastPlayedTimeMs: now,
      quickPlayFileId: String(stamp),
    };
    const file = path.join(folder, stamp + MARKER_SUFFIX);
    try {
      await writeFile(file, JSON.stringify(marker, null, 2), { flag: 'wx' });
      return path.join(folder, stamp + RESULT_SUFFIX);
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
}

/**
 * Reads which world or server was played in each run, calls `onRun` with it, and deletes the run's
 * files. If a game is still running and has noted nothing yet, its files stay.
 */
export async function collectQuickplayRuns(
  folder: string,
  isPlaying: (instanceId: string) => boolean,
  onRun: (run: QuickplayRun) => void,
): Promise<void> {
  if (!existsSync(folder)) return;
  let names: string[];
  try {
    names = await readdir(folder);
  } catch (error) {
    log.warn('Failed to read quickplay directory:', error);
    return;
  }
  const results = new Set(names.filter((name) => name.endsWith(RESULT_SUFFIX)));
  for (const name of names.filter((each) => each.endsWith(MARKER_SUFFIX)).sort()) {
    const stamp = name.slice(0, -MARKER_SUFFIX.length);
    const marker = path.join(folder, name);
    const result = path.join(folder, stamp + RESULT_SUFFIX);
    try {
      if (results.has(stamp + RESULT_SUFFIX)) {
        const run = await readRun(marker, result);
        if (run) onRun(run);
        await Promise.all([rm(marker, { force: true }), rm(result, { force: true })]);
        log.info(`Processed completed run: ${stamp}`);
      } else {
        const instanceId = readMarker(marker).then(instanceOf);
        if (!isPlaying(await instanceId.catch(() => ''))) await rm(marker, { force: true });
      }
    } catch (error) {
      log.warn(`Failed to process quickplay run ${stamp}:`, error);
    }
  }
}

async function readRun(marker: string, result: string): Promise<QuickplayRun | undefined> {
  const begun = await readMarker(marker);
  const worlds: unknown = JSON.parse(await readFile(result, 'utf8'));
  const first: unknown = Array.isArray(worlds) ? worlds[0] : undefined;
  if (!isJsonObject(first) || typeof first.id !== 'string') return undefined;
  const { id, type, gamemode } = first;
  const { accountKey } = begun;
  const name = begun.server?.address === id ? begun.server.name : first.name;
  return {
    id,
    type: toQuickplayType(String(type).toLowerCase()) ?? 'singleplayer',
    configId: instanceOf(begun) || null,
    ...(typeof name === 'string' && { name }),
    ...(typeof gamemode === 'string' && { gamemode }),
    ...(typeof accountKey === 'string' && { accountKey }),
  };
}

async function readMarker(file: string): Promise<Partial<QuickplayRunMarker>> {
  return JSON.parse(await readFile(file, 'utf8')) as Partial<QuickplayRunMarker>;
}

function instanceOf({ configId }: Partial<QuickplayRunMarker>): string {
  return typeof configId === 'string' ? configId : '';
}
