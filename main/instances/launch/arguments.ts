import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { QuickplayTarget } from '../../../bridge/records/quickplay.ts';
import type { ArgumentEntry, ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { VERSION } from '../../core/version.ts';
import type { Platform } from '../../gamefiles/libraries/platform.ts';
import { rulesAllow } from '../../gamefiles/libraries/rules.ts';
import type { LaunchAccount } from './launch-account.ts';

export const LAUNCHER_NAME = 'Tarnwick';

/** Without a `type`, the game starts in its menu. It notes in `quickPlayPath` what is played. */
export type LaunchQuickplay = Partial<QuickplayTarget> & { quickPlayPath?: string };

export interface LaunchArgumentsOptions {
  account?: LaunchAccount | undefined;
  version: ResolvedVersion;
  instance: InstanceRecord;
  /** Some of the version's arguments are only used on certain systems. */
  platform: Platform;
  gameDirectory: string;
  nativesDirectory: string;
  librariesDirectory: string;
  assetsDirectory: string;
  /** All paths in one text, joined with the system's separator. */
  classpath: string;
  features: Readonly<Record<string, boolean>>;
  quickplay?: LaunchQuickplay | undefined;
}

/** Picks the version's arguments for this launch, and fills in their placeholders. */
export class LaunchArguments {
  readonly #options: LaunchArgumentsOptions;
  readonly #values: ReadonlyMap<string, unknown>;

  constructor(options: LaunchArgumentsOptions) {
    this.#options = options;
    this.#values = new Map(Object.entries(placeholderValues(options)));
  }

  buildGameArguments(): string[] {
    return this.#process(this.#options.version.arguments.game);
  }

  buildJvmArguments(): string[] {
    return this.#process(this.#options.version.arguments.jvm);
  }

  /** Returns the JVM options that the version suggests to players who set none. */
  buildDefaultUserJvmArguments(): string[] {
    return this.#process(this.#options.version.arguments.defaultUserJvm);
  }

  /** Whether the version's own game arguments hold a text, such as "quickPlayMultiplayer". */
  names(text: string): boolean {
    const texts = this.#options.version.arguments.game.flatMap(textsOf);
    return texts.some((each) => each.includes(text));
  }

  /** A placeholder that nobody knows becomes empty. */
  substitute(text: unknown): string {
    if (typeof text !== 'string') return '';
    return text.replace(/\$\{(\w+)\}/g, (_, name: string) => {
      const value = this.#values.get(name);
      return typeof value === 'string' ? value : '';
    });
  }

  #process(entries: readonly ArgumentEntry[]): string[] {
    const { platform, features } = this.#options;
    return entries
      .filter(
        (entry) =>
          typeof entry === 'string' || (entry && rulesAllow(entry.rules, platform, features)),
      )
      .flatMap(textsOf)
      .map((text) => this.substitute(text));
  }
}

/** Returns the values by the placeholder names that version descriptions use. */
function placeholderValues(options: LaunchArgumentsOptions): Record<string, string | undefined> {
  const { account, version, instance, platform, quickplay, assetsDirectory } = options;
  const token = account?.accessToken;
  const { width, height } = instance.resolution ?? {};
  const identifierFor = (type: QuickplayTarget['type']) =>
    quickplay?.type === type ? quickplay.identifier : '';
  return {
    auth_player_name: account?.username,
    auth_uuid: account?.uuid.replaceAll('-', ''),
    auth_access_token: token || '-',
    auth_session: token ? `token:${token}:${account?.uuid}` : '-',
    auth_xuid: '0',
    clientid: '0',
    user_type: 'msa',
    user_properties: '{}',
    profile_name: instance.name,
    version_name: version.id,
    version_type: version.type,
    game_directory: options.gameDirectory,
    assets_root: assetsDirectory,
    assets_index_name: version.assetIndex.id,
    game_assets: safeJoinInside(assetsDirectory, 'virtual', version.assetIndex.id),
    natives_directory: options.nativesDirectory,
    library_directory: options.librariesDirectory,
    classpath: options.classpath,
    classpath_separator: classpathSeparator(platform),
    resolution_width: String(width || 854),
    resolution_height: String(height || 480),
    launcher_name: LAUNCHER_NAME,
    launcher_version: VERSION,
    quickPlayPath: quickplay?.quickPlayPath,
    quickPlaySingleplayer: identifierFor('singleplayer'),
    quickPlayMultiplayer: identifierFor('multiplayer'),
    quickPlayRealms: identifierFor('realms'),
  };
}

export function classpathSeparator(platform: Platform): string {
  return platform.os === 'windows' ? path.win32.delimiter : path.posix.delimiter;
}

/** Version descriptions come from outside and may hold anything. */
function textsOf(entry: ArgumentEntry): string[] {
  const value: unknown = typeof entry === 'string' ? entry : entry?.value;
  return [value].flat().filter((text) => typeof text === 'string');
}
