import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import { isFresh } from '../../../bridge/is-fresh.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { unlessAborted } from '../../base/abort.ts';
import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { fetchWithRetry } from '../../base/network/fetch-with-retry.ts';
import { Remembered } from '../../base/remembered.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { isInstallComplete } from '../records/install-complete.ts';
import { getInstanceManager } from '../records/instance-manager.ts';

const log = createLogger('Game');

/** Short, since the player is waiting for the game, and could play the old version. */
const PATIENCE_MS = 3000;
const FRESH_MS = 30_000;
/** How long the old version is played after the installation of a new one has failed. */
const PUT_OFF_MS = 10 * 60_000;

/** Tells whether a built-in instance should be installed anew because a newer version is out. */
export class NewVersionCheck {
  /** By version, whether its files can be fetched now. */
  readonly #answers: Remembered<boolean>;
  /** By instance, the new version that was last found, and when its installation failed. */
  readonly #found = new Map<string, { versionId: string; failedAt?: number }>();
  readonly #clock: Clock;

  constructor(clock: Clock) {
    this.#clock = clock;
    this.#answers = new Remembered(FRESH_MS, () => clock.now());
  }

  async isDue(instance: InstanceRecord): Promise<boolean> {
    if (!isDefaultInstance(instance)) return false;
    const newest = await getInstanceManager().getNewestVersionId(instance.id);
    if (newest === null || isInstallComplete(instance, newest)) return false;
    const { versionId, failedAt = -Infinity } = this.#found.get(instance.id) ?? {};
    if (versionId !== newest) this.#found.set(instance.id, { versionId: newest });
    else if (isFresh(failedAt, PUT_OFF_MS, this.#clock.now())) return false;
    return this.#answers.get(newest, {}, () => canBeFetched(newest));
  }

  /** Called when an installation failed or was cancelled: the old version is played for a while. */
  putOff(instanceId: string): void {
    const found = this.#found.get(instanceId);
    if (found) found.failedAt = this.#clock.now();
  }
}

async function canBeFetched(versionId: string): Promise<boolean> {
  const late = AbortSignal.timeout(PATIENCE_MS);
  try {
    await unlessAborted(askForGame(versionId, late), late);
    return true;
  } catch (error) {
    log.info(`${versionId} can't be fetched now:`, errorMessage(error));
    return false;
  }
}

async function askForGame(versionId: string, signal: AbortSignal): Promise<void> {
  const versions = getVersionCache();
  const entry = await versions.findVanillaVersion(versionId);
  const client = entry && (await versions.getVersionJson(entry)).downloads?.client;
  if (!client) throw new Error('It is listed without files');
  const firstByte = { range: 'bytes=0-0' };
  const answer = await fetchWithRetry(client.url, { headers: firstByte, maxAttempts: 1, signal });
  await answer.discard();
}
