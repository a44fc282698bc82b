import { SvelteMap } from 'svelte/reactivity';
import type {
  InstallationCompleted,
  InstallationFailed,
  InstallationProgress,
  InstallJobName,
  InstallKind,
  InstallPhase,
} from '../../../bridge/records/installation.ts';
import type { InstanceInstallFailed } from '../../../bridge/records/instances.ts';
import type {
  JavaDownloadComplete,
  JavaDownloadError,
  JavaDownloadProgress,
} from '../../../bridge/records/java.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { clampPercent } from '../../base/formats/numbers.ts';
import { toastStore } from '../../base/toasts/toast-store.svelte.ts';
import { m } from '../../messages/messages.ts';
import {
  describeInstallFailure,
  installFailureText,
  summariseFileFailures,
} from './failure-texts.ts';
import { tellUnmetNeeds } from './unmet-needs.ts';

export type DownloadKind = InstallKind | 'java';

/** An installation that waits, runs or has just ended. Every change replaces the whole object. */
export interface InstanceDownloadRow {
  /** The instance's id or, for a Java runtime, the name of its component. */
  readonly instanceId: string;
  readonly instanceName: string;
  readonly instanceIcon?: string;
  readonly kind: DownloadKind;
  readonly phase: InstallPhase | 'error';
  readonly currentFile: string;
  /** Files done in this phase. */
  readonly current: number;
  readonly total: number;
  /** Bytes per second. */
  readonly speed: number;
  /** 0 to 100. */
  readonly percentage: number;
  readonly status: 'downloading' | 'completed' | 'error';
  readonly cancellable: boolean;
  /** The back end was asked to cancel the installation and hasn't answered. */
  readonly cancelling?: boolean;
  readonly error?: string;
  /** Counted from 1; undefined unless the installation is queued. */
  readonly queuePosition?: number;
  readonly retry?: () => void;
}

interface RowOptions {
  cancellable?: boolean;
  kind?: DownloadKind;
  /** What "Retry" does instead of the usual repair of the instance. */
  retry?: () => void;
}

/** What "Retry" uses after a failed installation. */
interface Repairer {
  /** False while the instance isn't in the library yet. */
  canRepair(instanceId: string): boolean;
  repairInstance(instanceId: string, name: string): Promise<boolean>;
  installInstance(instanceId: string, name: string): Promise<boolean>;
}

/** The installations of this session, as the back end reports them. */
export class DownloadsStore {
  readonly instanceDownloads = new SvelteMap<string, InstanceDownloadRow>();
  #completionListeners = new Set<(instanceId: string) => void>();
  #failureListeners = new Set<(instanceId: string) => void>();
  #repairer: Repairer | undefined;

  readonly #underWay = $derived(
    [...this.instanceDownloads.values()].filter(({ status }) => status === 'downloading'),
  );
  readonly #running = $derived(this.#underWay.filter(({ phase }) => phase !== 'queued'));

  get hasActiveDownloads(): boolean {
    return this.#underWay.length > 0;
  }

  /** Queued downloads don't count. */
  get activeDownloadsCount(): number {
    return this.#running.length;
  }

  /** The average of the running downloads, 0 to 100. Queued ones don't count. */
  get totalProgress(): number {
    if (this.#running.length === 0) return 0;
    const sum = this.#running.reduce((total, row) => total + clampPercent(row.percentage), 0);
    return Math.round(sum / this.#running.length);
  }

  /** Returns the function that stops listening. */
  initializeListeners(): () => void {
    const subscriptions = [
      api.installation.onProgress((progress) => this.#followProgress(progress)),
      api.installation.onComplete((completed) => this.#followCompletion(completed)),
      api.installation.onError((failed) => this.#followFailure(failed)),
      api.downloads.onProgress((progress) => this.#followJavaProgress(progress)),
      api.downloads.onComplete((completed) => this.#followJavaCompletion(completed)),
      api.downloads.onError((failed) => this.#followJavaFailure(failed)),
      api.instances.onInstallationError((failed) => this.#followInstanceFailure(failed)),
    ];
    void this.#takeOver();
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }

  /** Called by the games' store, which can't be imported here because it imports this file. */
  repairWith(repairer: Repairer): void {
    this.#repairer = repairer;
  }

  /**
   * Shows a row before the back end reports any progress. Call it just before requesting the work.
   * A row whose work has ended is replaced. A row whose work goes on keeps its progress.
   */
  setInstanceDownloadName(
    key: string,
    name: string,
    icon?: string,
    options: RowOptions = {},
  ): void {
    if (!this.isUnderWay(key)) this.#put(newInstanceRow(key, name));
    this.#describe(key, name, icon, options);
  }

  /**
   * Names the row of an installation that has already begun. A missing row is added only if the
   * back end still has the job: it may have ended meanwhile.
   */
  async nameStartedDownload(
    instanceId: string,
    name: string,
    icon?: string,
    options?: RowOptions,
  ): Promise<void> {
    if (this.instanceDownloads.has(instanceId)) {
      this.#describe(instanceId, name, icon, options);
      return;
    }
    try {
      if (!(await api.installation.getStatus(instanceId))) return;
    } catch (error) {
      // The next report of progress adds the row anyway.
      console.warn('The state of an installation is unknown:', error);
      return;
    }
    this.setInstanceDownloadName(instanceId, name, icon, options);
  }

  /** What "Retry" does if the work that is under way fails. */
  setRetry(key: string, retry: () => void): void {
    this.#change(key, { retry });
  }

  getInstanceDownload(key: string): InstanceDownloadRow | undefined {
    return this.instanceDownloads.get(key);
  }

  isUnderWay(key: string): boolean {
    return this.getInstanceDownload(key)?.status === 'downloading';
  }

  /** False while only content, such as mods, is being installed: the instance stays playable. */
  isInstanceInstalling(instanceId: string): boolean {
    const row = this.getInstanceDownload(instanceId);
    return row?.status === 'downloading' && row.kind === 'install';
  }

  removeInstanceDownload(key: string): void {
    this.instanceDownloads.delete(key);
  }

  clearCompletedDownloads(): void {
    for (const [key, { status }] of this.instanceDownloads) {
      if (status !== 'downloading') this.instanceDownloads.delete(key);
    }
  }

  markCancelling(key: string): void {
    this.#change(key, { cancelling: true });
  }

  clearCancelling(key: string): void {
    this.#change(key, { cancelling: undefined });
  }

  /** Calls back when an instance's row completes. Returns the function that stops listening. */
  onCompletion(listener: (instanceId: string) => void): () => void {
    this.#completionListeners.add(listener);
    return () => void this.#completionListeners.delete(listener);
  }

  /** Calls back with the id of every instance whose installation fails or is cancelled. */
  onFailure(listener: (instanceId: string) => void): () => void {
    this.#failureListeners.add(listener);
    return () => void this.#failureListeners.delete(listener);
  }

  /** Marks a row as completed. Call it when work ended without an event from the back end. */
  notifyCompletionExternal(instanceId: string): void {
    this.#change(instanceId, COMPLETED);
    this.#notify(this.#completionListeners, instanceId);
  }

  /** Fetches jobs from before this page was opened: queued ones may send no event for long. */
  async #takeOver(): Promise<void> {
    try {
      for (const failed of await api.installation.takeUnseenFailures()) this.#followFailure(failed);
      for (const { progress, ...job } of await api.installation.getAll()) {
        this.#followProgress({ ...job, ...progress });
        if (job.instanceIcon) this.#change(job.instanceId, { instanceIcon: job.instanceIcon });
      }
    } catch (error) {
      console.warn('The installations of before are unknown:', error);
    }
  }

  #followProgress(progress: InstallationProgress): void {
    const { instanceId, phase, queuePosition } = progress;
    if (phase === 'cancelled' && queuePosition === 0) {
      this.removeInstanceDownload(instanceId);
      this.#notify(this.#failureListeners, instanceId);
      return;
    }
    // A new job gets a new row: the old icon and "Retry" may belong to something else.
    if (!this.isUnderWay(instanceId)) this.removeInstanceDownload(instanceId);
    this.#put({
      ...this.#rowOf(progress),
      phase,
      currentFile: progress.currentFile,
      current: progress.filesCompleted,
      total: progress.filesTotal,
      speed: progress.speed,
      percentage: progress.overallPercentage,
      queuePosition,
      status: 'downloading',
      error: undefined,
    });
  }

  #followCompletion(completed: InstallationCompleted): void {
    const row = this.#rowOf(completed);
    tellUnmetNeeds(row.instanceName, completed.unmetNeeds);
    if (completed.isFirstDataPack) tellWhereDataPacksGo();
    if (row.status === 'completed') return;
    this.#put({ ...row, ...COMPLETED });
    this.#notify(this.#completionListeners, completed.instanceId);
  }

  #followFailure(failed: InstallationFailed): void {
    const isCancelled = failed.installFailure?.reason === 'cancelled';
    const row = this.#rowOf(failed);
    this.#put({ ...row, ...failure(failed.error), phase: isCancelled ? 'cancelled' : 'error' });
    this.#notify(this.#failureListeners, failed.instanceId);
    if (!isCancelled) this.#alertFailure(row, failed);
  }

  #alertFailure(
    { instanceId, instanceName, kind, retry }: InstanceDownloadRow,
    { error, failure: report, installFailure }: InstallationFailed,
  ): void {
    const name = instanceName || 'Installation';
    let text = error;
    let cause = error;
    let details: string | undefined;
    let isRetryable = false;
    if (report && report.reasons.length > 0) {
      ({ summary: text, cause, details } = summariseFileFailures(report));
      isRetryable = true;
    } else if (installFailure) {
      ({ message: text, details } = describeInstallFailure(installFailure));
      cause = installFailureText(installFailure);
      // After an error of the disk, the user can make room there and try again.
      isRetryable = installFailure.retryable || installFailure.reason === 'io';
    }
    this.#change(instanceId, { error: cause });
    if (installFailure?.reason === 'duplicate_source') {
      showAlert({ title: m.install_already_installed_title(), message: text });
      return;
    }

    const repairer = this.#repairer;
    let tryAgain = retry;
    // A repair is for an instance as a whole: it wouldn't add a mod that failed to install.
    if (kind === 'install') {
      tryAgain ??= () =>
        void (repairer?.canRepair(instanceId)
          ? repairer.repairInstance(instanceId, name)
          : repairer?.installInstance(instanceId, name));
    }
    showAlert({
      type: 'error',
      wide: true,
      title: m.installation_failed_title(),
      // Shows the name only once: if `details` is just the name, `text` already contains it.
      ...(details === name ? { message: text } : { message: `${name}: ${text}`, details }),
      action:
        isRetryable && tryAgain
          ? { label: m.installation_retry_action(), onClick: tryAgain }
          : undefined,
    });
  }

  #followJavaProgress(progress: JavaDownloadProgress): void {
    const { instanceId: component, phase, currentFile, current, total, speed } = progress;
    const known = this.getInstanceDownload(component);
    const row =
      known?.status === 'downloading' ? known : newInstanceRow(component, m.java_runtime(), 'java');
    this.#put({
      ...row,
      phase,
      currentFile,
      current,
      total,
      speed,
      percentage: progress.percentage,
    });
  }

  #followJavaCompletion({ instanceId: component }: JavaDownloadComplete): void {
    this.#change(component, COMPLETED);
  }

  #followJavaFailure({ instanceId: component, error, failure: report }: JavaDownloadError): void {
    this.#change(component, failure(report ? summariseFileFailures(report).cause : error));
  }

  /** Usually `#followFailure` has already shown the failure. Then this does nothing. */
  #followInstanceFailure({ instanceId, error }: InstanceInstallFailed): void {
    if (this.getInstanceDownload(instanceId)?.status === 'error') return;
    this.#change(instanceId, failure(error));
    this.#notify(this.#failureListeners, instanceId);
  }

  #rowOf({ instanceId, instanceName, kind }: InstallJobName): InstanceDownloadRow {
    const row = this.getInstanceDownload(instanceId) ?? newInstanceRow(instanceId, instanceName);
    return { ...row, kind };
  }

  #describe(
    key: string,
    instanceName: string,
    instanceIcon: string | undefined,
    { cancellable = true, kind = 'install', retry }: RowOptions = {},
  ): void {
    this.#change(key, { instanceName, instanceIcon, kind, cancellable, retry });
  }

  #put(row: InstanceDownloadRow): void {
    this.instanceDownloads.set(row.instanceId, row);
  }

  #change(key: string, changes: Partial<InstanceDownloadRow>): void {
    const row = this.getInstanceDownload(key);
    if (row) this.#put({ ...row, ...changes });
  }

  #notify(listeners: ReadonlySet<(instanceId: string) => void>, instanceId: string): void {
    for (const listener of listeners) {
      try {
        listener(instanceId);
      } catch (error) {
        console.error('[downloadsStore] A subscriber threw:', error);
      }
    }
  }
}

const COMPLETED = {
  phase: 'complete',
  percentage: 100,
  status: 'completed',
  cancelling: undefined,
  queuePosition: undefined,
} as const satisfies Partial<InstanceDownloadRow>;

function failure(error: string): Partial<InstanceDownloadRow> {
  return {
    phase: 'error',
    status: 'error',
    error,
    cancelling: undefined,
    queuePosition: undefined,
  };
}

/** This notice comes only once per instance, so it stays until the user closes it. */
function tellWhereDataPacksGo(): void {
  toastStore.push({
    icon: 'alert-triangle',
    title: m.data_pack_notice_title(),
    body: m.data_pack_notice_message(),
    durationMs: Number.POSITIVE_INFINITY,
  });
}

/** A cancelled download also has the status "error", but hasn't failed. */
export function hasFailed({ status, phase }: InstanceDownloadRow): boolean {
  return status === 'error' && phase !== 'cancelled';
}

export function newInstanceRow(
  key: string,
  name: string,
  kind: DownloadKind = 'install',
): InstanceDownloadRow {
  return {
    instanceId: key,
    instanceName: name || 'Installation',
    kind,
    phase: 'queued',
    currentFile: '',
    current: 0,
    total: 0,
    speed: 0,
    percentage: 0,
    status: 'downloading',
    // The back end knows no way to stop the download of a runtime.
    cancellable: kind !== 'java',
  };
}

export const downloadsStore = new DownloadsStore();
