import { service } from '../../base/service.ts';
import { withInstanceLock } from '../../core/instance-lock.ts';
import { provideImports } from '../../core/registry.ts';

interface Copy {
  stopping: AbortController;
  ended: Promise<void>;
}

/** The imports under way, and into which instances they are copying files. */
class RunningImports {
  #running = 0;
  readonly #copies = new Map<string, Copy>();

  /** While an import runs, the program isn't restarted. */
  isAnyRunning(): boolean {
    return this.#running > 0;
  }

  async during<T>(run: () => Promise<T>): Promise<T> {
    this.#running++;
    try {
      return await run();
    } finally {
      this.#running--;
    }
  }

  /** The player sees the new instance already: it must not be played half-copied. */
  isCopyingInto(instanceId: string): boolean {
    return this.#copies.has(instanceId);
  }

  /** `copy` gets a signal that ends it when the instance is to be deleted. */
  async copyInto(instanceId: string, copy: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const stopping = new AbortController();
    const copying = withInstanceLock(instanceId, () => copy(stopping.signal));
    this.#copies.set(instanceId, { stopping, ended: copying.catch(() => {}) });
    try {
      await copying;
    } finally {
      this.#copies.delete(instanceId);
    }
  }

  /** Resolves when nothing is copied into the instance any more. */
  async cancelAndWait(instanceId: string): Promise<void> {
    const copy = this.#copies.get(instanceId);
    copy?.stopping.abort(new Error('The new instance was deleted'));
    await copy?.ended;
  }
}

export const getRunningImports = service(() => new RunningImports());
provideImports(getRunningImports);
