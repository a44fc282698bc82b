import { SvelteMap } from 'svelte/reactivity';
import type { InstallPhase } from '../../../bridge/records/installation.ts';

/** An installation that waits, runs or has just ended. */
export interface InstanceDownloadRow {
  readonly instanceId: string;
  readonly instanceName: string;
  readonly instanceIcon?: string;
  readonly phase: InstallPhase | 'error';
  /** 0 to 100. */
  readonly percentage: number;
  readonly status: 'downloading' | 'completed' | 'error';
}

class DownloadsStore {
  /** By instance id, or by component for a Java runtime. */
  readonly instanceDownloads = new SvelteMap<string, InstanceDownloadRow>();
  #completionListeners = new Set<(key: string) => void>();

  /** Answers the function that ends it. */
  initializeListeners(): () => void {
    return () => {};
  }

  /** Called before the work that the back end will report begins. */
  setInstanceDownloadName(_key: string, _name: string, _icon?: string): void {}

  /** Calls back with the key of every row that completes. Answers the function that ends this. */
  onCompletion(listener: (key: string) => void): () => void {
    this.#completionListeners.add(listener);
    return () => void this.#completionListeners.delete(listener);
  }
}

export const downloadsStore = new DownloadsStore();

export function getPhaseLabel(phase: string): string {
  return phase;
}
