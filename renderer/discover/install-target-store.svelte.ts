import type { GameType } from '../../bridge/game-types.ts';

/** Which instance an installation goes to, and what a new one made for it starts with. */
class InstallTargetStore {
  #defaultMinecraftVersion = $state<string>();
  #defaultLoader = $state<GameType>('vanilla');

  get defaultMinecraftVersion(): string | undefined {
    return this.#defaultMinecraftVersion;
  }

  get defaultLoader(): GameType {
    return this.#defaultLoader;
  }

  clearNewInstanceDefaults(): void {
    this.#defaultMinecraftVersion = undefined;
    this.#defaultLoader = 'vanilla';
  }
}

export const installTargetStore = new InstallTargetStore();
