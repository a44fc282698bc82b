import { authStore } from '../../accounts/signin/auth-store.svelte.ts';
import { api } from '../../base/api.ts';
import { migrationStatusStore } from '../../base/background/migration-status-store.svelte.ts';
import { updaterStore } from '../../base/background/updater-store.svelte.ts';
import { welcomeImportStore } from '../../home/welcome/welcome-import-store.svelte.ts';

/** The loading screen stays at least this long: a shorter one would only flicker. */
const MINIMUM_SPLASH_MS = 400;
const UPDATE_CHECK_WAIT_MS = 6000;

export type FullScreen =
  'data-folder-error' | 'updating' | 'update-required' | 'loading' | 'welcome' | 'login' | 'main';

/** Decides which full-window screen is shown. Create it in the root component. */
export class StartGates {
  #minimumSplashElapsed = $state(false);
  #updateWaitOver = $state(!api.net.isOnline());
  /** Whether the user is signed in. After a login, this is true once its animation has ended. */
  #signInComplete = $state(false);
  #isLoginShown = $state(false);

  readonly screen: FullScreen = $derived.by(() => {
    if (migrationStatusStore.hasError) return 'data-folder-error';
    if (updaterStore.isLocked && !updaterStore.status.disabled) {
      return this.#updatesByItself() ? 'updating' : 'update-required';
    }
    if (this.#isLoading()) return 'loading';
    if (welcomeImportStore.shouldShow) return 'welcome';
    if (!this.isInApp || authStore.isAddingAccount) return 'login';
    return 'main';
  });

  constructor() {
    // This must run before the screens are drawn: the login screen would otherwise flash up.
    $effect.pre(() => {
      if (!authStore.isInitialized) return;
      if (!authStore.activeAccount) this.#signInComplete = false;
      else if (!this.#isLoginShown) this.#signInComplete = true;
    });
    $effect(() => {
      const splash = setTimeout(() => (this.#minimumSplashElapsed = true), MINIMUM_SPLASH_MS);
      const update = setTimeout(() => (this.#updateWaitOver = true), UPDATE_CHECK_WAIT_MS);
      return () => {
        clearTimeout(splash);
        clearTimeout(update);
      };
    });
  }

  get isInApp(): boolean {
    return authStore.activeAccount !== null && this.#signInComplete;
  }

  readonly completeSignIn = (): void => {
    this.#signInComplete = true;
  };

  /** Attached to the login screen. When another screen takes its place, the login is over. */
  readonly followLogin = (): (() => void) => {
    this.#isLoginShown = true;
    return () => (this.#isLoginShown = false);
  };

  #updatesByItself(): boolean {
    const { lockReason } = updaterStore;
    return api.app.platform !== 'darwin' && (lockReason === 'policy' || lockReason === 'stale');
  }

  #isLoading(): boolean {
    const { initialCheckCompleted, disabled } = updaterStore.status;
    return (
      !migrationStatusStore.isComplete ||
      !authStore.isInitialized ||
      !welcomeImportStore.resolved ||
      !this.#minimumSplashElapsed ||
      (!initialCheckCompleted && !disabled && !this.#updateWaitOver)
    );
  }
}
