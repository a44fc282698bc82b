import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { isActiveState } from '../../library/games/game-states.ts';
import { gameStore } from '../../library/games/game-store.svelte.ts';

/** What the instance on the page is doing, such as being installed or running. */
export class InstanceStatus {
  readonly #instance: () => InstanceRecord | undefined;

  constructor(instance: () => InstanceRecord | undefined) {
    this.#instance = instance;
  }

  readonly #id = $derived.by(() => this.#instance()?.id ?? '');

  /** The instance's last game, also after it has ended. */
  readonly run = $derived(gameStore.runningInstances.get(this.#id));

  readonly download = $derived(downloadsStore.instanceDownloads.get(this.#id));

  /** If several states apply, the first in this order. */
  readonly state = $derived.by(() => {
    if (isActiveState(this.run?.state)) return 'active';
    if (downloadsStore.isInstanceInstalling(this.#id)) return 'installing';
    const isChecking = gameStore.installationChecksInFlight.has(this.#id);
    if (isChecking || gameStore.isStarting(this.#id)) return 'checking';
    const isMissing = gameStore.getInstallation(this.#id)?.installed === false;
    return isMissing ? 'not-installed' : 'ready';
  });
}
