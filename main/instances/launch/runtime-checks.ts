import { isFresh } from '../../../bridge/is-fresh.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import type { JavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';

const log = createLogger('Game/Java');

/** How long a passed check counts. Checks are slow: they look at every file of the runtime. */
const FRESH_MS = 300_000;

export interface CheckListeners {
  onCheck?: () => void;
  /** Called if the runtime has damaged files, before they are repaired. */
  onDamage: () => void;
}

/** Checks Java runtimes before they are used, and repairs them, though not again and again. */
export class RuntimeChecks {
  readonly #java: Pick<JavaRuntimeManager, 'verifyAndRepair'>;
  readonly #clock: Clock;
  readonly #passedAt = new Map<string, number>();

  constructor(java: Pick<JavaRuntimeManager, 'verifyAndRepair'>, clock: Clock = systemClock) {
    this.#java = java;
    this.#clock = clock;
  }

  /** Unsuccessful only if damage remains: a check that can't be made counts as a success. */
  async check(
    component: string,
    { onCheck, onDamage }: CheckListeners,
  ): Promise<{ success: boolean; error?: string }> {
    const passedAt = this.#passedAt.get(component) ?? -Infinity;
    if (isFresh(passedAt, FRESH_MS, this.#clock.now())) return { success: true };
    onCheck?.();
    try {
      const result = await this.#java.verifyAndRepair(component, ({ missing, mismatched }) => {
        log.warn(
          `Java runtime "${component}" has ${missing.length} missing and ` +
            `${mismatched.length} damaged files`,
        );
        onDamage();
      });
      if (!result.success) return result;
      this.#passedAt.set(component, this.#clock.now());
      if (result.repaired) log.info(`Java runtime "${component}" was repaired`);
    } catch (error) {
      log.warn(`Java runtime "${component}" could not be checked:`, errorMessage(error));
    }
    return { success: true };
  }
}
