import type { AccountSummary } from '../../../bridge/records/accounts.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { systemClock, type CancelTimer, type Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { service } from '../../base/service.ts';
import { buildSettings } from '../../core/build-settings.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { provideDiscordPresence } from '../../core/registry.ts';
import { appSettings } from '../../core/settings.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { DiscordClient, type Activity } from './discord-client.ts';

const log = createLogger('Discord');

const RECONNECT_MS = 30_000;

const PRODUCT = 'Tarnwick 4.0';
const LOGO = { largeImageKey: 'trw-green-new-logo', largeImageText: PRODUCT };
const DEFAULT_HEAD = 'trw-head-alex';

interface Options {
  /** If this is empty, the launcher never connects to Discord. */
  applicationId: string;
  /**
   * Returns the game version that an instance plays now; null if it is unknown. The record of a
   * built-in instance only says "latest-release" or "latest-snapshot".
   */
  gameVersionOf: (instanceId: string) => Promise<string | null>;
  login?: (applicationId: string) => Promise<DiscordClient>;
  clock?: Clock;
}

interface Shown {
  instance: InstanceRecord;
  /** Missing while the game is still starting. */
  game?: { account: AccountSummary; startedAt: number };
}

/** Shows in the player's Discord what they do. An instance may have its own setting for that. */
export class DiscordPresence {
  readonly #options: Required<Options>;
  readonly #startedAt: number;
  /** Launches and games by instance, in the order of their last change. */
  readonly #games = new Map<string, Shown>();
  #client: DiscordClient | undefined;
  #isConnecting = false;
  #cancelReconnect: CancelTimer | undefined;

  constructor(options: Options) {
    this.#options = { login: DiscordClient.login, clock: systemClock, ...options };
    this.#startedAt = this.#seconds();
  }

  start(): void {
    if (!this.#shouldRun) log.info('Disabled by settings, skipping initialization');
    this.reload();
  }

  stop(): void {
    this.#cancelReconnect?.();
    const client = this.#client;
    this.#client = undefined;
    client?.close();
  }

  /** Connects, updates or disconnects, as the settings and the games now require. */
  reload(): void {
    if (!this.#shouldRun) this.stop();
    else if (this.#client) void this.#update();
    else void this.#connect();
  }

  setLaunchingPresence(instance: InstanceRecord): void {
    this.#show({ instance });
  }

  setGamePresence(instance: InstanceRecord, account: AccountSummary): void {
    this.#show({ instance, game: { account, startedAt: this.#seconds() } });
  }

  /** Stops showing an instance's game in Discord. If another game runs, Discord shows that one. */
  clearGamePresence(instanceId: string): void {
    if (this.#games.delete(instanceId)) this.reload();
  }

  /** An instance's own setting may allow Discord although the launcher's setting doesn't. */
  get #shouldRun(): boolean {
    const isWanted = !appSettings.disableDiscordRpc || this.#lastShown !== undefined;
    return isWanted && this.#options.applicationId !== '';
  }

  get #lastShown(): Shown | undefined {
    return [...this.#games.values()].findLast(({ instance }) => isDiscordEnabledFor(instance));
  }

  #show(shown: Shown): void {
    const { id } = shown.instance;
    this.#games.delete(id);
    this.#games.set(id, shown);
    this.reload();
  }

  async #connect(): Promise<void> {
    if (this.#client || this.#isConnecting) return;
    this.#isConnecting = true;
    this.#cancelReconnect?.();
    try {
      const client = await this.#options.login(this.#options.applicationId);
      this.#connected(client);
    } catch (error) {
      log.debug('Login failed, will retry:', errorMessage(error));
      this.#reconnectLater();
    } finally {
      this.#isConnecting = false;
    }
  }

  #connected(client: DiscordClient): void {
    // The player may have switched Discord off during the login.
    if (!this.#shouldRun) return client.close();
    log.info('Connected');
    this.#client = client;
    client.onClose(() => {
      if (this.#client !== client) return;
      log.info('Disconnected');
      this.#client = undefined;
      this.#reconnectLater();
    });
    void this.#update();
  }

  #reconnectLater(): void {
    this.#cancelReconnect?.();
    this.#cancelReconnect = this.#options.clock.after(RECONNECT_MS, () => {
      if (this.#shouldRun) void this.#connect();
    });
  }

  async #update(): Promise<void> {
    const shown = this.#lastShown;
    const activity = shown ? await this.#describe(shown) : this.#idle();
    if (this.#lastShown === shown) this.#client?.setActivity(activity);
  }

  #idle(): Activity {
    return { name: PRODUCT, details: 'In the launcher', startTimestamp: this.#startedAt, ...LOGO };
  }

  async #describe({ instance, game }: Shown): Promise<Activity> {
    if (!game) {
      return { ...this.#idle(), details: 'Launching Minecraft', state: instance.name };
    }
    const { account, startedAt } = game;
    const hasHead = account.type === 'microsoft' && account.uuid;
    return {
      ...this.#idle(),
      details: 'Playing Minecraft',
      state: instance.type === 'modpack' ? instance.name : await this.#versionText(instance),
      startTimestamp: startedAt,
      smallImageKey: hasHead
        ? `${endpointTable.PLAYER_HEAD_BASE}/helm/${account.uuid}/64.png`
        : DEFAULT_HEAD,
      smallImageText: account.username,
    };
  }

  async #versionText({ id, gameType, minecraftVersion }: InstanceRecord): Promise<string> {
    const version = await this.#options.gameVersionOf(id).catch(() => null);
    return `${gameType.charAt(0).toUpperCase()}${gameType.slice(1)} ${version ?? minecraftVersion}`;
  }

  #seconds(): number {
    return Math.floor(this.#options.clock.now() / 1000);
  }
}

function isDiscordEnabledFor({ disableDiscordRpc }: InstanceRecord): boolean {
  return !(disableDiscordRpc ?? appSettings.disableDiscordRpc);
}

export const getDiscordPresence = service(
  () =>
    new DiscordPresence({
      applicationId: buildSettings.discordApplicationId,
      gameVersionOf: (id) => getInstanceManager().getGameVersion(id),
    }),
);
provideDiscordPresence(getDiscordPresence);
