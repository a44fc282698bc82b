/*
 * Holds the state of a dialog that warns of entries in the hosts file. `initialize` scans the file
 * and opens the dialog only if it finds some. `fix` asks for a repair, then closes the dialog or
 * keeps it open with the reason of the failure. Errors are logged and don't reach the caller.
 */
import type { HostsEntry, HostsRepairResult } from '../../../bridge/records/security.ts';
import { api } from '../api.ts';

/**
 * Includes "nothing-to-do", though `fix` treats that as a success and doesn't store it.
 */
export type HostsRepairFailure = Extract<HostsRepairResult, { ok: false }>['reason'];

/** Entries of the system's hosts file that send the launcher's addresses elsewhere. */
export class HostsTamperStore {
  #isOpen = $state(false);
  #entries = $state.raw<readonly HostsEntry[]>([]);
  #path = $state('');
  #isFixing = $state(false);
  #failure = $state<HostsRepairFailure>();

  get isOpen(): boolean {
    return this.#isOpen;
  }

  get entries(): readonly HostsEntry[] {
    return this.#entries;
  }

  /** The path of the hosts file. */
  get path(): string {
    return this.#path;
  }

  get isFixing(): boolean {
    return this.#isFixing;
  }

  get failure(): HostsRepairFailure | undefined {
    return this.#failure;
  }

  async initialize(): Promise<void> {
    try {
      const { path, entries } = await api.security.scanHosts();
      this.#path = path;
      if (entries.length === 0) return;
      this.#entries = entries;
      this.#isOpen = true;
    } catch (error) {
      console.error('Hosts file scan failed:', error);
    }
  }

  async fix(): Promise<void> {
    if (this.#isFixing) return;
    this.#isFixing = true;
    // A new attempt must not show the reason of the last one while it runs.
    this.#failure = undefined;
    try {
      const result = await api.security.repairHosts();
      // Somebody else may have cleaned the file meanwhile.
      if (result.ok || result.reason === 'nothing-to-do') {
        this.#entries = [];
        this.#isOpen = false;
      } else {
        this.#failure = result.reason;
      }
    } catch (error) {
      console.error('Hosts file repair failed:', error);
      // A request that throws brings no reason, so this one stands for it.
      this.#failure = 'write-failed';
    } finally {
      this.#isFixing = false;
    }
  }

  continueAnyway(): void {
    this.#isOpen = false;
  }
}

export const hostsTamperStore = new HostsTamperStore();
