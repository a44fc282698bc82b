import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { isActiveState } from '../../library/games/game-states.ts';
import { gameStore } from '../../library/games/game-store.svelte.ts';

/** What goes on with the instance of a page, and so what can be done with it. */
export class InstanceStatus {
  readonly #instance: () => InstanceRecord | undefined;

  constructor(instance: () => InstanceRecord | undefined) {
    this.#instance = instance;
  }

  readonly #id = $derived.by(() => this.#instance()?.id ?? '');

  /** Its last game, which stays after that has ended. */
  readonly run = $derived(gameStore.runningInstances.get(this.#id));

  readonly download = $derived(downloadsStore.instanceDownloads.get(this.#id));

  /** If several apply, the first of them. */
  readonly state = $derived.by(() => {
    if (isActiveState(this.run?.state)) return 'active';
    if (downloadsStore.isInstanceInstalling(this.#id)) return 'installing';
    const isChecking = gameStore.installationChecksInFlight.has(this.#id);
    if (isChecking || gameStore.isStarting(this.#id)) return 'checking';
    const isMissing = gameStore.getInstallation(this.#id)?.installed === false;
    return isMissing ? 'not-installed' : 'ready';
  });
}
