/*
 * Holds a queue of threat reports, the first of which is the current one. Both scans fill it
 * through `#show`, and `continueAnyway` drops the first entry, so the next report comes up until
 * the queue is empty and `isOpen` turns false.
 */
import type { ThreatReport } from '../../../bridge/records/security.ts';
import { api } from '../api.ts';

/** Traces of known malware on this machine, shown one after the other. */
export class ThreatStore {
  #detectedThreats = $state.raw<readonly ThreatReport[]>([]);

  get isOpen(): boolean {
    return this.#detectedThreats.length > 0;
  }

  get current(): ThreatReport | undefined {
    return this.#detectedThreats[0];
  }

  async initialize(): Promise<void> {
    try {
      this.#show((await api.security.scanSystemThreats()).threats);
    } catch (error) {
      console.error('System threat scan failed:', error);
    }
  }

  /** Scans the system and the mods of all instances, and deletes the infected mods. */
  async scanNow(): Promise<{ threatsFound: number; modsRemoved: number; incomplete: boolean }> {
    const { threats, removed, incomplete } = await api.security.runManualScan();
    this.#show(threats);
    return { threatsFound: threats.length, modsRemoved: removed.length, incomplete };
  }

  continueAnyway(): void {
    api.security.threatAcknowledge().catch((error: unknown) => {
      console.warn('The back end was not told that the user goes on:', error);
    });
    // Doesn't wait for the back end: the next report comes up even if the request is rejected
    // later.
    this.#detectedThreats = this.#detectedThreats.slice(1);
  }

  quit(): void {
    api.security.threatQuit().catch((error: unknown) => {
      console.error('The program could not be ended:', error);
    });
  }

  #show(threats: readonly ThreatReport[]): void {
    // A scan that finds nothing leaves the queue alone, so reports still waiting for an answer
    // stay.
    if (threats.length > 0) this.#detectedThreats = threats;
  }
}

export const threatStore = new ThreatStore();
