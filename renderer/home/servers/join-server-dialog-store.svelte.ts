import type { ServerModpackResult } from '../../../bridge/records/game-servers.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ServerEntry } from '../../../bridge/records/servers.ts';
import { api } from '../../base/api.ts';
import { navigateTo } from '../../base/routing/navigation-store.svelte.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { gameStore } from '../../library/games/game-store.svelte.ts';
import { gameVersionOf, instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { reportAddressCopy } from './address-copy.svelte.ts';
import { serverRecordAddress } from './server-address.ts';
import { isVersionInRange } from './server-facts.ts';

export type ServerModpackFailure = Exclude<ServerModpackResult['reason'], null>;

/** Joins a server with an instance that the user chooses, or installs its modpack first. */
export class JoinServerDialogStore {
  /** Checked after each request: if it has changed, the dialog was closed or opened anew. */
  #opening = $state.raw<{ readonly server: ServerEntry }>();

  /** Instances of the server's own modpack. */
  readonly matchingInstances: readonly InstanceRecord[] = $derived.by(() => {
    const modpack = this.server?.modpack;
    if (!modpack) return [];
    return instancesStore.instances.filter(
      ({ modpackInfo }) =>
        modpackInfo?.projectId === modpack.projectId && modpackInfo.source === modpack.platform,
    );
  });

  /** Instances with a game version that the server takes. */
  readonly compatibleInstances: readonly InstanceRecord[] = $derived.by(() => {
    const range = this.server?.version;
    if (!range) return [];
    return instancesStore.instances.filter((instance) =>
      isVersionInRange(gameVersionOf(instance), range),
    );
  });

  readonly instanceOptions: readonly InstanceRecord[] = $derived([
    ...this.matchingInstances,
    ...this.compatibleInstances.filter(({ id }) => !this.isModpackMatch(id)),
  ]);

  /** A new object each time the dialog is opened, also for the same server. */
  get opening(): { readonly server: ServerEntry } | undefined {
    return this.#opening;
  }

  get server(): ServerEntry | undefined {
    return this.#opening?.server;
  }

  isModpackMatch(instanceId: string): boolean {
    return this.matchingInstances.some(({ id }) => id === instanceId);
  }

  open(server: ServerEntry): void {
    this.#opening = { server };
    reportAddressCopy(server);
  }

  close(): void {
    this.#opening = undefined;
  }

  /**
   * Starts the game and joins the server, then closes the dialog. If the game must be installed
   * first, the library opens and shows the progress. Failures are shown by `gameStore`.
   */
  async join(instanceId: string): Promise<void> {
    const opening = this.#opening;
    if (!opening) return;
    const { server } = opening;
    const closeThis = () => {
      if (opening !== this.#opening) return false;
      this.close();
      return true;
    };
    const hasStarted = await gameStore.launchQuickplay(
      instanceId,
      // A modpack whose installation has just begun isn't in the list of instances yet.
      instancesStore.getById(instanceId)?.name ?? server.modpack?.name ?? server.name,
      { type: 'multiplayer', identifier: serverRecordAddress(server), name: server.name },
      { onInstall: () => void (closeThis() && navigateTo('library')) },
    );
    if (hasStarted) closeThis();
  }

  /** Returns the reason if the modpack can't be installed. Otherwise the game joins afterwards. */
  async installAndJoin(): Promise<ServerModpackFailure | undefined> {
    const opening = this.#opening;
    const modpack = opening?.server.modpack;
    if (!modpack) return undefined;
    const { platform, projectId, version, name, iconUrl } = modpack;
    let answer: ServerModpackResult;
    try {
      answer = await api.servers.installModpack({
        platform,
        projectId,
        versionId: version?.id ?? null,
        name,
        iconUrl,
      });
    } catch (error) {
      console.error('The modpack of a server was refused:', error);
      return 'fetch-failed';
    }
    const { instanceId, reason } = answer;
    if (instanceId === null) return reason;
    void downloadsStore.nameStartedDownload(instanceId, name, iconUrl);
    // If the player has closed the dialog during the request, the game isn't started.
    if (opening !== this.#opening) return undefined;
    void this.join(instanceId);
    return undefined;
  }
}

export const joinServerDialogStore = new JoinServerDialogStore();

export const openJoinServerDialog = (server: ServerEntry): void =>
  joinServerDialogStore.open(server);
