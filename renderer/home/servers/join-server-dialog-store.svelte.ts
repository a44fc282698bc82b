import type { ServerModpackResult } from '../../../bridge/records/game-servers.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ServerEntry } from '../../../bridge/records/servers.ts';
import { api } from '../../base/api.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { gameStore } from '../../library/games/game-store.svelte.ts';
import { gameVersionOf, instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { reportAddressCopy } from './address-copy.svelte.ts';
import { serverRecordAddress } from './server-address.ts';
import { isVersionInRange } from './server-facts.ts';

export type ServerModpackFailure = Exclude<ServerModpackResult['reason'], null>;

/** Which instance the user plays on a server with, or the way from its modpack into the game. */
export class JoinServerDialogStore {
  #server = $state.raw<ServerEntry>();
  #pendingJoin: { instanceId: string; server: ServerEntry } | undefined;

  /** Instances of the server's own modpack. */
  readonly matchingInstances: readonly InstanceRecord[] = $derived.by(() => {
    const modpack = this.#server?.modpack;
    if (!modpack) return [];
    return instancesStore.instances.filter(
      ({ modpackInfo }) =>
        modpackInfo?.projectId === modpack.projectId && modpackInfo.source === modpack.platform,
    );
  });

  /** Instances with a game version that the server takes. */
  readonly compatibleInstances: readonly InstanceRecord[] = $derived.by(() => {
    const range = this.#server?.version;
    if (!range) return [];
    return instancesStore.instances.filter((instance) =>
      isVersionInRange(gameVersionOf(instance), range),
    );
  });

  readonly instanceOptions: readonly InstanceRecord[] = $derived([
    ...this.matchingInstances,
    ...this.compatibleInstances.filter(({ id }) => !this.isModpackMatch(id)),
  ]);

  get isOpen(): boolean {
    return this.#server !== undefined;
  }

  get server(): ServerEntry | undefined {
    return this.#server;
  }

  isModpackMatch(instanceId: string): boolean {
    return this.matchingInstances.some(({ id }) => id === instanceId);
  }

  open(server: ServerEntry): void {
    this.#server = server;
    reportAddressCopy(server);
  }

  close(): void {
    this.#server = undefined;
  }

  /** Answers why nothing can be installed. Otherwise the game starts once the installation ends. */
  async installAndJoin(): Promise<ServerModpackFailure | undefined> {
    const server = this.#server;
    const modpack = server?.modpack;
    if (!modpack) return undefined;
    const { platform, projectId, version, name, iconUrl } = modpack;
    const answer = await api.servers.installModpack({
      platform,
      projectId,
      versionId: version?.id ?? null,
      name,
      iconUrl,
    });
    if (answer.instanceId === null) return answer.reason;
    this.#pendingJoin = { instanceId: answer.instanceId, server };
    void downloadsStore.nameStartedDownload(answer.instanceId, name, iconUrl);
    this.close();
    return undefined;
  }

  /** Answers the function that ends it. */
  initializeListeners(): () => void {
    return downloadsStore.onCompletion((instanceId) => {
      if (this.#pendingJoin?.instanceId !== instanceId) return;
      const { server } = this.#pendingJoin;
      this.#pendingJoin = undefined;
      const name = instancesStore.getById(instanceId)?.name ?? server.name;
      void gameStore.launchQuickplay(instanceId, name, {
        type: 'multiplayer',
        identifier: serverRecordAddress(server),
        name: server.name,
      });
    });
  }
}

export const joinServerDialogStore = new JoinServerDialogStore();

export const openJoinServerDialog = (server: ServerEntry): void =>
  joinServerDialogStore.open(server);

export const closeJoinServerDialog = (): void => joinServerDialogStore.close();
