/*
 * Keeps the updater's status in one reactive object, from which the getters derive what screens
 * show. Whole statuses from `onStatusChange` and `getState` go through `#follow`, which also
 * starts or ends the restart countdown. Events about one field go through `#change`, which leaves
 * the countdown alone. Actions answered with a status store it directly. Events arrive only
 * between `initialize` and `teardown`.
 */
import type { UpdateLockState, UpdaterStatus } from '../../../bridge/records/updater.ts';
import { defaultUpdaterStatus } from '../../../bridge/updater-status.ts';
import { m } from '../../messages/messages.ts';
import { api } from '../api.ts';
import { toastStore } from '../toasts/toast-store.svelte.ts';
import { RestartToast } from './restart-toast.ts';

/** The launcher's own updates, as the back end reports them. Actions throw if they fail. */
export class UpdaterStore {
  /**
   * With `$state.raw`, only an assignment is noticed, so a status is replaced and not changed in
   * place.
   */
  #status = $state.raw(initialStatus());
  #subscriptions: (() => void)[] = [];
  /**
   * The toast doesn't wait for these calls, so a rejection has to be caught here.
   */
  #restartToast = new RestartToast({
    restart: () => this.installAndRestart().catch(logFailure),
    postpone: () => this.cancelAutoRestart().catch(logFailure),
  });

  get status(): UpdaterStatus {
    return this.#status;
  }

  /** The program can't be used until it is updated. */
  get isLocked(): boolean {
    return this.#status.lockState.locked;
  }

  get lockReason(): UpdateLockState['reason'] {
    return this.#status.lockState.reason;
  }

  get isUpdateAvailable(): boolean {
    // Stays true from the moment an update is found until it is ready to install.
    return this.#status.phase === 'available' || this.isDownloading || this.isDownloaded;
  }

  get isDownloading(): boolean {
    return this.#status.phase === 'downloading';
  }

  get isDownloaded(): boolean {
    return this.#status.phase === 'downloaded';
  }

  get downloadPercent(): number {
    return this.#status.downloadProgress;
  }

  /** Returns the function that stops listening. */
  initialize(): () => void {
    const undo = () => this.teardown();
    // A second call adds no listeners, but the function it gets ends the shared ones for all
    // callers.
    if (this.#subscriptions.length > 0) return undo;
    const { updater } = api;
    this.#subscriptions = [
      updater.onStatusChange((status) => this.#follow(status)),
      updater.onAutoDownloadStarted(({ version }) => announceDownload(version)),
      updater.onLockStateChange((lockState) => this.#change({ lockState })),
      updater.onProgress(({ percent }) => this.#change({ downloadProgress: Math.round(percent) })),
      updater.onDownloaded(() => this.#change({ phase: 'downloaded' })),
    ];
    // Asked for once the listeners are in place, so that no change in between is missed. This also
    // shows the countdown if a restart is already due, because the initial status doesn't pass
    // through `#follow`.
    updater.getState().then(
      (status) => this.#follow(status),
      (error: unknown) => console.warn('The state of the updater is unknown:', error),
    );
    return undo;
  }

  teardown(): void {
    this.#restartToast.dismiss();
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    this.#subscriptions = [];
  }

  async check(): Promise<void> {
    this.#status = await api.updater.checkNow();
  }

  async downloadAndInstall(): Promise<void> {
    await api.updater.downloadAndInstall();
  }

  /** Returns whether the restart waits for running work, such as an installation. A toast says so. */
  async installAndRestart(): Promise<boolean> {
    // Done before the request, so the countdown leaves the screen at once. If a later status still
    // has an `autoRestartAt`, `#follow` puts up a new toast.
    this.#restartToast.dismiss();
    const isWaiting = await api.updater.installAndRestart();
    if (isWaiting) announceWait();
    return isWaiting;
  }

  async clearCacheAndRetry(): Promise<void> {
    this.#restartToast.dismiss();
    this.#status = await api.updater.clearCacheAndRetry();
  }

  async retryInstall(): Promise<void> {
    this.#restartToast.dismiss();
    this.#status = await api.updater.retryInstall();
  }

  async cancelAutoRestart(): Promise<void> {
    this.#restartToast.dismiss();
    this.#status = await api.updater.cancelAutoRestart();
  }

  /** macOS only; returns whether it worked. */
  async moveToApplications(): Promise<boolean> {
    return api.updater.moveToApplications();
  }

  async openManualDownload(): Promise<void> {
    await api.updater.openManualDownload();
  }

  #follow(status: UpdaterStatus): void {
    this.#status = status;
    this.#restartToast.follow(status);
  }

  /**
   * The merge is shallow: a new `lockState` replaces the old one as a whole, while `phase` and the
   * rest stay.
   */
  #change(changes: Partial<UpdaterStatus>): void {
    this.#status = { ...this.#status, ...changes };
  }
}

function logFailure(error: unknown): void {
  console.error('The updater did not do what the user asked for:', error);
}

function announceDownload(version: string): void {
  toastStore.push({
    icon: 'check',
    title: m.updater_auto_download_toast_title({ version }),
    body: m.updater_auto_download_toast_body(),
  });
}

function announceWait(): void {
  toastStore.push({
    icon: 'check',
    title: m.updater_ready_to_install(),
    body: m.settings_general_restart_waits(),
  });
}

/**
 * Runs while the module loads, when `updaterStore` is created. An error that got out would make
 * the import fail, so the default status steps in.
 */
function initialStatus(): UpdaterStatus {
  try {
    return api.updater.getInitialStateSync();
  } catch (error) {
    console.warn('The state of the updater is unknown:', error);
    return defaultUpdaterStatus();
  }
}

export const updaterStore = new UpdaterStore();
