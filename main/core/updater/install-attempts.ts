import { isOlder } from './channels.ts';
import type { UpdaterState } from './updater-state.ts';

const STUCK_AFTER = 2;

/** Counts how often a version was installed without running afterwards. */
export class InstallAttempts {
  readonly #state: UpdaterState;

  constructor(state: UpdaterState) {
    this.#state = state;
  }

  get count(): number {
    return this.#state.installAttemptCount;
  }

  begin(version: string): void {
    if (version !== this.#state.lastInstallAttemptVersion) {
      this.#state.lastInstallAttemptVersion = version;
      this.#state.installAttemptCount = 0;
    }
    this.#state.installAttemptCount++;
  }

  /** Returns a newer version that was installed but doesn't run. Undefined after too many tries. */
  findMissing(running: string): string | undefined {
    const { lastInstallAttemptVersion: version } = this.#state;
    return isOlder(running, version) && !this.#isStuck ? version : undefined;
  }

  /** Called when the running version works. A newer one that didn't run still counts as failed. */
  confirm(running: string): void {
    if (!isOlder(running, this.#state.lastInstallAttemptVersion)) this.clear();
  }

  hasFailed(version: string): boolean {
    return version === this.#state.lastInstallAttemptVersion && this.count > 0;
  }

  /** Whether a version has failed so often that it is installed again only if the player asks. */
  isStuck(version: string): boolean {
    return version === this.#state.lastInstallAttemptVersion && this.#isStuck;
  }

  clear(): void {
    this.#state.lastInstallAttemptVersion = '';
    this.#state.installAttemptCount = 0;
  }

  get #isStuck(): boolean {
    return this.count >= STUCK_AFTER;
  }
}
