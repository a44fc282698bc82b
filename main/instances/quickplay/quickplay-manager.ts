import { lstat, rm } from 'node:fs/promises';
import path from 'node:path';
import { lastPlayedOf } from '../../../bridge/last-played.ts';
import type {
  QuickplayChanges,
  QuickplayEntry,
  QuickplayType,
} from '../../../bridge/records/quickplay.ts';
import { getAccountManager } from '../../accounts/signin/account-manager.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { errorCode } from '../../base/errors.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { statusOf } from '../../base/files/status.ts';
import { createLogger } from '../../base/log.ts';
import { service } from '../../base/service.ts';
import { QUICKPLAY_FILE, QUICKPLAY_RUNS_DIR } from '../../core/paths.ts';
import { getGames } from '../../core/registry.ts';
import { appSettings } from '../../core/settings.ts';
import { effectiveLaunchOptions } from '../launch/launch-options.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { readQuickplayFile, writeQuickplayFile, type QuickplayLists } from './quickplay-file.ts';
import {
  beginQuickplayRun,
  collectQuickplayRuns,
  type QuickplayRun,
  type UnlistedServer,
} from './quickplay-runs.ts';

const log = createLogger('Quickplay');

const MAX_ENTRIES = 8;

/** The address of a world that somebody has opened to the local network. Each time, its port is new. */
const LAN_WORLD = /^(?:10|172\.(?:1[6-9]|2\d|3[01])|192\.168)\.[\d.]+:[3-6]\d{4}$/;

type UpdateListener = (accountKey: string, entries: QuickplayEntry[]) => void;

/** Names an entry by `id` and `configId`, or by `id` and `type` where `configId` is undefined. */
export interface EntryName {
  id: string;
  type: QuickplayType;
  configId?: string | null | undefined;
}

export interface QuickplayManagerOptions {
  file: string;
  runsDir: string;
  /** Whether the game of an instance runs or is about to. */
  isPlaying: (instanceId: string) => boolean;
  /** Whether an instance was deleted, or has lost the given world for good. */
  isGone: (instanceId: string, world?: string) => Promise<boolean>;
  clock?: Clock;
}

/** Keeps for each account the worlds and servers that were played recently. */
export class QuickplayManager {
  readonly #options: QuickplayManagerOptions;
  readonly #clock: Clock;
  readonly #listeners = new Set<UpdateListener>();
  #lists: QuickplayLists = new Map();
  #isInitialized = false;

  constructor(options: QuickplayManagerOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  initialize(): void {
    if (this.#isInitialized) return;
    this.#isInitialized = true;
    this.#lists = readQuickplayFile(this.#options.file);
  }

  onUpdate(listener: UpdateListener): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Returns the pinned entries in their order, then the others, the latest first. */
  getInstances(accountKey: string): QuickplayEntry[] {
    return (this.#lists.get(accountKey) ?? []).toSorted((a, b) => {
      if (a.pinned !== b.pinned) return a.pinned ? -1 : 1;
      if (a.pinned) return (a.pinnedIndex ?? 0) - (b.pinnedIndex ?? 0);
      return b.epochLastPlayedTimeMs - a.epochLastPlayedTimeMs;
    });
  }

  /** Notes that a world or server was played just now. */
  addOrUpdateInstance(
    accountKey: string,
    run: Omit<QuickplayRun, 'configId' | 'accountKey'> & EntryName,
  ): void {
    const { id, name, type, configId, gamemode = 'survival' } = run;
    const played = { type, epochLastPlayedTimeMs: this.#clock.now() };
    const game = { gamemode, type };
    const entries = this.#lists.get(accountKey) ?? [];
    const entry = findEntry(entries, run) ?? findLanWorld(entries, run);
    if (entry) {
      Object.assign(entry, { id }, played, name && { name });
      if (configId !== undefined) entry.javaInstance = { configId, game };
      else if (entry.javaInstance) entry.javaInstance.game = game;
    } else {
      const javaInstance = { configId: configId ?? null, game };
      entries.push({
        id,
        name: name || id,
        ...played,
        source: 'Java',
        pinned: false,
        javaInstance,
      });
      this.#lists.set(accountKey, withinLimit(entries));
    }
    this.#saveAndTell(accountKey);
  }

  removeInstance(accountKey: string, name: EntryName): void {
    this.#change(accountKey, name, (entry, entries) => entries.splice(entries.indexOf(entry), 1));
  }

  /** A newly pinned entry goes behind those that are pinned already. */
  setPinned(accountKey: string, name: EntryName, pinned: boolean): void {
    this.#change(accountKey, name, (entry, entries) => {
      entry.pinned = pinned;
      if (pinned) {
        const taken = entries.filter((each) => each.pinned).map((each) => each.pinnedIndex ?? 0);
        entry.pinnedIndex = 1 + Math.max(...taken);
      } else {
        delete entry.pinnedIndex;
      }
    });
  }

  updateInstance(accountKey: string, entryName: EntryName, changes: QuickplayChanges): void {
    const { name, customizedIcon, letterGlyphVisible } = changes;
    this.#change(accountKey, entryName, (entry) => {
      if (name !== undefined) entry.name = name;
      if (customizedIcon) entry.customizedIcon = customizedIcon;
      else if (customizedIcon !== undefined) delete entry.customizedIcon;
      if (letterGlyphVisible !== undefined) entry.letterGlyphVisible = letterGlyphVisible;
    });
  }

  /** Returns the path of the file in which a game that is about to start notes what is played. */
  async generatePerRunQuickplayFiles(
    instanceId: string,
    accountKey: string,
    server?: UnlistedServer,
  ): Promise<{ quickPlayPath: string }> {
    const run = { configId: instanceId, accountKey, ...(server && { server }) };
    const { runsDir } = this.#options;
    return { quickPlayPath: await beginQuickplayRun(runsDir, run, this.#clock.now()) };
  }

  /** Adds what games have noted as played. Runs without an account count for `accountKey`. */
  async processCompletedQuickplayRuns(accountKey: string): Promise<void> {
    this.initialize();
    const { runsDir, isPlaying } = this.#options;
    await collectQuickplayRuns(runsDir, isPlaying, (run) =>
      this.addOrUpdateInstance(run.accountKey ?? accountKey, run),
    );
  }

  /** Removes entries of lost instances and worlds. Worlds can be deleted anywhere, also in the game. */
  async forgetGone(accountKey: string): Promise<void> {
    const gone = new Set<QuickplayEntry>();
    const check = async (entry: QuickplayEntry): Promise<void> => {
      const instanceId = entry.javaInstance?.configId;
      if (!instanceId) return;
      const world = entry.type === 'singleplayer' ? entry.id : undefined;
      if (await this.#options.isGone(instanceId, world)) gone.add(entry);
    };
    await Promise.all((this.#lists.get(accountKey) ?? []).map(check));
    if (gone.size === 0) return;
    const entries = this.#lists.get(accountKey) ?? [];
    this.#lists.set(
      accountKey,
      entries.filter((entry) => !gone.has(entry)),
    );
    this.#saveAndTell(accountKey);
  }

  async clearAllData(): Promise<void> {
    const { file, runsDir } = this.#options;
    try {
      await rm(file, { force: true });
      await removeAll(runsDir);
    } catch (error) {
      log.error('Failed to clear quickplay data:', error);
      throw error;
    }
    const accountKeys = [...this.#lists.keys()];
    this.#lists.clear();
    for (const accountKey of accountKeys) this.#tell(accountKey);
  }

  #change(
    accountKey: string,
    name: EntryName,
    change: (entry: QuickplayEntry, entries: QuickplayEntry[]) => void,
  ): void {
    const entries = this.#lists.get(accountKey) ?? [];
    const entry = findEntry(entries, name);
    if (!entry) return;
    change(entry, entries);
    this.#saveAndTell(accountKey);
  }

  #saveAndTell(accountKey: string): void {
    writeQuickplayFile(this.#options.file, this.#lists);
    this.#tell(accountKey);
  }

  #tell(accountKey: string): void {
    const entries = this.getInstances(accountKey);
    for (const listener of this.#listeners) listener(accountKey, entries);
  }
}

function findEntry(
  entries: QuickplayEntry[],
  { id, type, configId }: EntryName,
): QuickplayEntry | undefined {
  return entries.find(
    (entry) =>
      entry.id === id &&
      (configId === undefined
        ? entry.type === type
        : (entry.javaInstance?.configId ?? null) === configId),
  );
}

/** Finds the entry of a world in the local network that had another address when it was last played. */
function findLanWorld(
  entries: QuickplayEntry[],
  { id, name, configId }: Pick<QuickplayRun, 'id' | 'name'> & EntryName,
): QuickplayEntry | undefined {
  if (!LAN_WORLD.test(id)) return undefined;
  return entries.find(
    (entry) =>
      LAN_WORLD.test(entry.id) && entry.name === name && entry.javaInstance?.configId === configId,
  );
}

/** Drops the oldest entries that aren't pinned if there are too many. */
function withinLimit(entries: QuickplayEntry[]): QuickplayEntry[] {
  const pinned = entries.filter((entry) => entry.pinned).length;
  const kept = entries
    .filter((entry) => !entry.pinned)
    .sort((a, b) => b.epochLastPlayedTimeMs - a.epochLastPlayedTimeMs)
    .slice(0, Math.max(0, MAX_ENTRIES - pinned));
  return entries.filter((entry) => entry.pinned || kept.includes(entry));
}

/** Reads the lists, and adds what was played while the launcher was closed. */
export function startQuickplay(): void {
  const quickplay = getQuickplayManager();
  quickplay.initialize();
  if (getAccountManager().getActiveAccount()) setImmediate(() => void readQuickplayResults());
}

export async function readQuickplayResults(): Promise<void> {
  const quickplay = getQuickplayManager();
  const accountKey = getAccountManager().getActiveAccount()?.uuid || 'default';
  await quickplay.processCompletedQuickplayRuns(accountKey);
  await quickplay.forgetGone(accountKey);
}

/** Returns false if a missing world may come back: with its drive, or by the pre-launch command. */
export async function isGone(instanceId: string, world?: string): Promise<boolean> {
  const instances = getInstanceManager().getInstances();
  const instance = instances.find(({ id }) => id === instanceId);
  // If the list is empty, the instances aren't loaded yet.
  if (!instance) return instances.length > 0;
  if (world === undefined) return false;
  if (effectiveLaunchOptions(instance, appSettings).preLaunchCommand) return false;
  const saves = path.join(instance.directory, 'saves');
  // If an instance was played but has no such folder, its drive may be away. An instance that was
  // emptied counts as never played.
  if (!(await statusOf(saves))) return lastPlayedOf(instance) === undefined;
  const isMissing = (error: unknown): boolean => errorCode(error) === 'ENOENT';
  // `lstat` also finds a link to a world whose drive is away.
  return lstat(path.join(saves, world)).then(() => false, isMissing);
}

export const getQuickplayManager = service(
  () =>
    new QuickplayManager({
      file: QUICKPLAY_FILE,
      runsDir: QUICKPLAY_RUNS_DIR,
      isPlaying: (instanceId) => getGames().isLaunchingOrRunning(instanceId),
      isGone,
    }),
);
