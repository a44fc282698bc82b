import { isOlder } from './channels.ts';
import type { UpdaterState } from './updater-state.ts';

const STUCK_AFTER = 2;

/** How often a version was installed, and whether it then ran: some installs don't take. */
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

  /** At the next start: returns a version that should run and doesn't, as long as another try helps. */
  findMissing(running: string): string | undefined {
    const { lastInstallAttemptVersion: version } = this.#state;
    return isOlder(running, version) && !this.#isStuck ? version : undefined;
  }

  /** The running version works. A newer one that it has replaced again still counts as failed. */
  confirm(running: string): void {
    if (!isOlder(running, this.#state.lastInstallAttemptVersion)) this.clear();
  }

  hasFailed(version: string): boolean {
    return version === this.#state.lastInstallAttemptVersion && this.count > 0;
  }

  /** Whether it has failed so often that only the player may have it installed again. */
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
