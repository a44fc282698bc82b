import { isFresh } from '../../../bridge/is-fresh.ts';
import type { CancelTimer, Clock } from '../../base/clock.ts';
import { createLogger } from '../../base/log.ts';
import type { Installation } from '../../platform/installation.ts';
import type { PlatformWindow } from '../../platform/platform.ts';
import type { UpdateManager } from './update-manager.ts';

const log = createLogger('Updater/Trial');

const TRIAL_MS = 3 * 60 * 1000;
/** A slow computer may take that long to the first screen, above all at login. */
const FIRST_SCREEN_MS = 30 * 1000;

export interface VersionTrialOptions {
  installation: Installation;
  manager: Pick<UpdateManager, 'works' | 'hasHeardFromMaker' | 'confirmVersion'>;
  clock: Clock;
  /** Whether a game is running, or work is going on that must not be interrupted. */
  isWorkGoingOn: () => boolean;
  restart: () => void;
}

/** Judges the running version: one that doesn't work gives way to the last one that did. */
export class VersionTrial {
  readonly #options: VersionTrialOptions;
  #stopWaiting: CancelTimer = () => {};
  /** Whether the player closed the window while its first screen may still have been loading. */
  #wasClosedEarly = false;

  constructor(options: VersionTrialOptions) {
    this.#options = options;
  }

  begin(): void {
    this.#lookLater();
    this.#options.installation.resumeTrial();
  }

  follow(window: PlatformWindow): void {
    const { installation, manager, clock, isWorkGoingOn } = this.#options;
    let shownAt = 0;
    let wasClosed = false;
    let hasGivenUp = false;
    const mayBeLoading = (): boolean => isFresh(shownAt, FIRST_SCREEN_MS, clock.now());
    window.on('closeRequested', () => {
      this.#wasClosedEarly = mayBeLoading();
      // If this version doesn't work, a player who closes its window late or twice has given up.
      hasGivenUp = wasClosed || !this.#wasClosedEarly;
      wasClosed = true;
    });
    window.on('pageLost', () => {
      if (window.isVisible || window.isDestroyed || manager.works) return;
      // A starting game may hide the window before the first screen has loaded: that is no failure.
      if (mayBeLoading() && isWorkGoingOn()) installation.pauseTrial();
    });
    window.on('shown', () => {
      shownAt = clock.now();
      this.#wasClosedEarly = false;
      // If this version didn't work when the player closed its window, it is judged now, not later.
      if (hasGivenUp && !manager.works) this.#look();
      this.begin();
    });
  }

  /** Called as the program quits. The next start uses this version only if it has worked. */
  end(): void {
    const { installation, manager } = this.#options;
    if (manager.works) installation.pauseTrial();
    else installation.goBack();
  }

  #lookLater(): void {
    this.#stopWaiting();
    this.#stopWaiting = this.#options.clock.after(TRIAL_MS, () => this.#look());
  }

  #look(): void {
    const { installation, manager, isWorkGoingOn, restart } = this.#options;
    // A window that was closed early may have had no time to report that this version works.
    if (!manager.works && this.#wasClosedEarly) installation.pauseTrial();
    if (manager.works && manager.hasHeardFromMaker) {
      void manager.confirmVersion();
    } else if (!manager.works && installation.isOnTrial && !isWorkGoingOn()) {
      log.warn('This version doesn’t work');
      restart();
    } else {
      this.#lookLater();
    }
  }
}
