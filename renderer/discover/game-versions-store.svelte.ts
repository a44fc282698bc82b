import { m } from '../messages/messages.ts';

export interface ContentVersionOption {
  /** A game version, or "any". */
  id: string;
  name: string;
}

class GameVersionsStore {
  get contentVersionOptions(): readonly ContentVersionOption[] {
    return [{ id: 'any', name: m.filter_any_version() }];
  }

  async load(): Promise<void> {}
}

export const gameVersionsStore = new GameVersionsStore();
