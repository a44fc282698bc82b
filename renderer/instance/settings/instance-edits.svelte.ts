import { hasVersionSource } from '../../../bridge/game-types.ts';
import type {
  InstancePatch,
  InstanceRecord,
  InstanceResolution,
} from '../../../bridge/records/instances.ts';
import { VersionChoice, type Chosen } from '../../library/versions/version-choice.svelte.ts';

/** An instance's own value for a launcher setting; empty: the launcher's value applies. */
export type Override = '' | 'enabled' | 'disabled';

/**
 * The values that the settings dialog of an instance shows and changes. Its sections write here,
 * and nothing is stored before the user saves.
 */
export class InstanceEdits {
  name = $state('');
  icon = $state<string | null>(null);
  allowModpackModUpdates = $state(false);

  /** The chosen version and the lists of versions. Both are kept while another section is shown. */
  readonly version = new VersionChoice();

  fullscreen = $state(false);
  /** In pixels; null: the game decides. */
  width = $state<number | null>(null);
  height = $state<number | null>(null);
  launcherVisibility = $state<InstanceRecord['launcherVisibility']>();
  discordRpc = $state<Override>('');

  /** The new key of each binding that the user has changed, by the binding's id. */
  keybindChanges = $state.raw<Readonly<Record<string, string>>>({});

  /** MiB; null: the launcher decides. */
  memoryMax = $state<number | null>(null);
  javaPath = $state('');
  javaComponent = $state<string>();
  /** One argument on each line; empty: the default ones apply. */
  jvmArgs = $state('');
  envVars = $state('');
  dedicatedGpu = $state<Override>('');

  customLaunchHooks = $state(false);
  preLaunchCommand = $state('');
  wrapperCommand = $state('');
  postExitCommand = $state('');

  compatibilityMode = $state(false);
  dns = $state(false);
  lan = $state(false);

  readonly #storedVersion: Required<Chosen>;
  readonly #storedName: string;
  /** The settings stored when the dialog opened, with what the dialog has saved since. */
  #stored: InstancePatch;

  constructor(instance: InstanceRecord) {
    const { gameType, versionId, disableDiscordRpc, resolution } = instance;
    // Local versions, such as OptiFine's, are chosen by their own id, without a loader.
    const isLocal = !hasVersionSource(gameType);

    this.#storedName = instance.name;
    this.name = instance.name;
    this.icon = instance.icon ?? null;
    this.allowModpackModUpdates = instance.allowModpackModUpdates ?? false;

    this.#storedVersion = {
      minecraftVersion: isLocal ? versionId : instance.minecraftVersion,
      loader: isLocal ? 'vanilla' : gameType,
      loaderVersionId: versionId,
    };
    this.version.reset(this.#storedVersion);

    this.fullscreen = resolution?.fullscreen ?? false;
    this.width = resolution?.width ?? null;
    this.height = resolution?.height ?? null;
    this.launcherVisibility = instance.launcherVisibility;
    this.discordRpc = overrideOf(disableDiscordRpc === undefined ? undefined : !disableDiscordRpc);

    this.memoryMax = instance.memoryMax ?? null;
    this.javaPath = instance.javaPath ?? '';
    this.javaComponent = instance.javaComponent;
    this.jvmArgs = instance.jvmArgs?.join('\n') ?? '';
    this.envVars = instance.envVars ?? '';
    this.dedicatedGpu = overrideOf(instance.useDedicatedGpu);

    this.customLaunchHooks = instance.customLaunchHooks ?? false;
    this.preLaunchCommand = instance.preLaunchCommand ?? '';
    this.wrapperCommand = instance.wrapperCommand ?? '';
    this.postExitCommand = instance.postExitCommand ?? '';

    this.compatibilityMode = instance.compatibilityMode ?? false;
    this.dns = instance.dns ?? false;
    this.lan = instance.lan ?? false;
    this.#stored = this.#settings();
  }

  /** Also true for a version that can't be installed, for which `version.entry` is undefined. */
  get isVersionChanged(): boolean {
    const stored = this.#storedVersion;
    const { minecraftVersion, loader, loaderVersionId, isLocal } = this.version;
    if (minecraftVersion !== stored.minecraftVersion) return true;
    if (isLocal) return false;
    // Without a loader, `loaderVersionId` is ignored: imported instances may have any value there.
    return (
      loader !== stored.loader ||
      (loader !== 'vanilla' && loaderVersionId !== stored.loaderVersionId)
    );
  }

  /**
   * Returns only what the user has changed: other settings may have been changed elsewhere
   * meanwhile. A setting that is undefined in the patch deletes the stored one.
   */
  toPatch(): InstancePatch {
    const changed = Object.entries(this.#settings()).filter(
      ([name, value]) => !isSame(value, this.#stored[name as keyof InstancePatch]),
    );
    return Object.fromEntries(changed);
  }

  /** Notes that `patch` is stored, so that `toPatch` no longer returns it. */
  noteStored(patch: InstancePatch): void {
    this.#stored = { ...this.#stored, ...patch };
  }

  #settings(): InstancePatch {
    const command = (text: string) => (this.customLaunchHooks && text.trim()) || undefined;
    const rpc = flagOf(this.discordRpc);
    return {
      name: this.name.trim() || this.#storedName,
      icon: this.icon ?? undefined,
      memoryMax: wholeNumber(this.memoryMax),
      resolution: this.#resolution(),
      launcherVisibility: this.launcherVisibility,
      javaPath: this.javaPath.trim() || undefined,
      javaComponent: this.javaComponent,
      jvmArgs: this.jvmArgs.trim() ? this.jvmArgs.split('\n').filter(Boolean) : undefined,
      envVars: this.envVars.trim() || undefined,
      disableDiscordRpc: rpc === undefined ? undefined : !rpc,
      useDedicatedGpu: flagOf(this.dedicatedGpu),
      customLaunchHooks: this.customLaunchHooks,
      preLaunchCommand: command(this.preLaunchCommand),
      wrapperCommand: command(this.wrapperCommand),
      postExitCommand: command(this.postExitCommand),
      allowModpackModUpdates: this.allowModpackModUpdates || undefined,
      compatibilityMode: this.compatibilityMode || undefined,
      dns: this.dns || undefined,
      lan: this.lan || undefined,
    };
  }

  /** A width without a height is ignored, and so is a height without a width. */
  #resolution(): InstanceResolution | undefined {
    const { fullscreen } = this;
    const width = wholeNumber(this.width);
    const height = wholeNumber(this.height);
    if (width && height) return { width, height, fullscreen };
    return fullscreen ? { fullscreen } : undefined;
  }
}

function isSame(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}

function overrideOf(flag: boolean | undefined): Override {
  if (flag === undefined) return '';
  return flag ? 'enabled' : 'disabled';
}

function flagOf(override: Override): boolean | undefined {
  return override === '' ? undefined : override === 'enabled';
}

/** Rounds the number, since the game and Java refuse fractions. Undefined if it is below 1. */
function wholeNumber(typed: number | null): number | undefined {
  return typed && typed >= 1 ? Math.round(typed) : undefined;
}
