import type { BuildFeatures, OsInfo } from '../../bridge/records/system.ts';
import { api } from './api.ts';

/** The program's version and features, and the system it runs on. Requested once, at the start. */
class ProgramInfo {
  #version = $state('...');
  #osInfo = $state.raw<OsInfo>();
  #features = $state.raw<BuildFeatures>({ analytics: false, discord: false, servers: false });

  /** Dots until it is known. */
  get version(): string {
    return this.#version;
  }

  /** "Debian 13"; dots until it is known. */
  get systemName(): string {
    return this.#osInfo ? `${this.#osInfo.osName} ${this.#osInfo.osVersion}`.trim() : '...';
  }

  get osInfo(): OsInfo | undefined {
    return this.#osInfo;
  }

  get features(): BuildFeatures {
    return this.#features;
  }

  /** Resolves when all requests have ended, also failed ones. */
  async load(): Promise<void> {
    const answers = await Promise.allSettled([
      api.app.getVersion().then((version) => (this.#version = version)),
      api.app.getOsInfo().then((osInfo) => (this.#osInfo = osInfo)),
      api.app.getFeatures().then((features) => (this.#features = features)),
    ]);
    for (const answer of answers) {
      if (answer.status === 'rejected') console.warn('Unknown about the program:', answer.reason);
    }
  }
}

export const programInfo = new ProgramInfo();
