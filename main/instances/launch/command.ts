import { existsSync } from 'node:fs';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { AppSettings } from '../../../bridge/records/settings.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { createLogger } from '../../base/log.ts';
import {
  affordableMemoryMb,
  MIN_GAME_MEMORY_MB,
  recommendedMaxMemoryMb,
  totalMemoryMb,
} from '../../core/memory.ts';
import { ASSETS_DIR, LIBRARIES_DIR, SKIN_AGENT_JAR_PATH, VERSIONS_DIR } from '../../core/paths.ts';
import { appSettings } from '../../core/settings.ts';
import { VERSION } from '../../core/version.ts';
import { withoutJavaOptions } from '../../gamefiles/java/java-command.ts';
import { hostPlatform, type Platform } from '../../gamefiles/libraries/platform.ts';
import {
  getClasspath,
  resolveLibraries,
  type ResolvedLibrary,
} from '../../gamefiles/libraries/resolve-libraries.ts';
import { clientJarPath } from '../../gamefiles/versions/version-folders.ts';
import { getPlatform } from '../../platform/current.ts';
import {
  classpathSeparator,
  LAUNCHER_NAME,
  LaunchArguments,
  type LaunchQuickplay,
} from './arguments.ts';
import type { LaunchAccount } from './launch-account.ts';
import {
  DEFAULT_G1_JVM_ARGS,
  effectiveLaunchOptions,
  keepLastCollector,
  parseEnvVars,
  usableJvmArgs,
} from './launch-options.ts';
import { logSettingsArguments } from './log-settings.ts';

const log = createLogger('Game/Command');

/** Closes known holes of old libraries in old versions, and of old builds of Java. */
const HARDENING_JVM_ARGS: readonly string[] = [
  // The third option closes a hole of Java 17 and later, through which a server's icon can take over
  // the game. The first two let each Java start with it: Java 8 doesn't know it, and a later one may
  // count it among the diagnostic options.
  '-XX:+UnlockDiagnosticVMOptions',
  '-XX:+IgnoreUnrecognizedVMOptions',
  '-XX:-UseBASE64Intrinsics',
  '-Dlog4j2.formatMsgNoLookups=true',
  '-Djava.rmi.server.useCodebaseOnly=true',
  '-Dcom.sun.jndi.ldap.object.trustURLCodebase=false',
  '-Dcom.sun.jndi.rmi.object.trustURLCodebase=false',
  '-Dcom.sun.jndi.cosnaming.object.trustURLCodebase=false',
];

/**
 * Without these, Java doesn't start if the player's options are meant for another version of Java,
 * or are experimental and he has removed the one that allows such.
 */
const LENIENT_JVM_ARGS: readonly string[] = [
  '-XX:+UnlockExperimentalVMOptions',
  '-XX:+IgnoreUnrecognizedVMOptions',
];

/**
 * With these system languages, many mods build names that don't exist, and the game crashes. In
 * Turkish and Azeri, the lower case of "I" is "ı"; the other languages have digits of their own.
 */
const LANGUAGES_THAT_BREAK_MODS = 'tr az ar as bn ckb fa mr my ne ps sd'.split(' ');

export interface LaunchCommand {
  executable: string;
  /** The player's access token is among them: never log them as they are. */
  args: string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
}

export interface LaunchCommandOptions {
  account?: LaunchAccount | undefined;
  version: ResolvedVersion;
  instance: InstanceRecord;
  /** The executable. */
  javaPath: string;
  gameDirectory: string;
  nativesDirectory: string;
  quickplay?: LaunchQuickplay | undefined;
  /** Variables that make the game use a certain graphics card. */
  extraEnv?: Readonly<Record<string, string>> | undefined;
}

/** What the command depends on besides the launch itself. */
export interface LaunchSurroundings {
  platform: Platform;
  librariesDir: string;
  assetsDir: string;
  versionsDir: string;
  settings: Pick<AppSettings, 'defaultOptions'>;
  env: NodeJS.ProcessEnv;
  /** For instances without a memory setting of their own. */
  memoryMb: number;
  /** The machine's whole memory. */
  totalMb: number;
  skinAgentJar: string;
}

export class LaunchCommandBuilder {
  readonly #options: LaunchCommandOptions;
  readonly #surroundings: LaunchSurroundings;
  readonly #clientJar: string;
  readonly #libraries: ResolvedLibrary[];
  readonly #arguments: LaunchArguments;

  constructor(options: LaunchCommandOptions, surroundings: Partial<LaunchSurroundings> = {}) {
    this.#options = options;
    this.#surroundings = {
      platform: hostPlatform(),
      librariesDir: LIBRARIES_DIR,
      assetsDir: ASSETS_DIR,
      versionsDir: VERSIONS_DIR,
      settings: appSettings,
      env: process.env,
      memoryMb: recommendedMaxMemoryMb(),
      totalMb: totalMemoryMb(),
      skinAgentJar: SKIN_AGENT_JAR_PATH,
      ...surroundings,
    };
    const { platform, librariesDir, assetsDir, versionsDir } = this.#surroundings;
    const { version } = options;
    this.#clientJar = clientJarPath(version.jar, versionsDir);
    const gamePlatform = { ...platform, arch: version.gameArch || platform.arch };
    this.#libraries = resolveLibraries(version.libraries, gamePlatform);
    const classpath = getClasspath(this.#libraries, librariesDir, this.#clientJar);
    this.#arguments = new LaunchArguments({
      ...options,
      platform,
      librariesDirectory: librariesDir,
      assetsDirectory: assetsDir,
      classpath: classpath.join(classpathSeparator(platform)),
      features: featuresOf(options),
    });
  }

  build(): LaunchCommand {
    const { javaPath, gameDirectory, version, instance } = this.#options;
    const env = this.#environment();
    return {
      executable: javaPath,
      args: [
        ...keepLastCollector([
          ...this.#heapSize(),
          ...this.#language(),
          ...this.#jvmOptions(),
          ...this.#skinAgent(),
          ...HARDENING_JVM_ARGS,
          ...this.#systemProperties(env),
          ...this.#arguments.buildJvmArguments(),
          ...logSettingsArguments(version, this.#libraries, this.#surroundings.assetsDir),
        ]),
        version.mainClass,
        ...this.#arguments.buildGameArguments(),
        ...this.#windowSize(),
        ...(instance.resolution?.fullscreen ? ['--fullscreen'] : []),
        ...this.#serverToJoin(),
        ...(instance.gameArgs ?? []),
      ],
      cwd: gameDirectory,
      env,
    };
  }

  #heapSize(): string[] {
    const { memoryMb, totalMb } = this.#surroundings;
    const chosen = this.#options.instance.memoryMax || memoryMb;
    // The player may have chosen this amount on a computer with more memory.
    const max = chosen > totalMb ? affordableMemoryMb(chosen, totalMb) : chosen;
    return [`-Xmx${max}M`, `-Xms${Math.min(MIN_GAME_MEMORY_MB, max)}M`];
  }

  #language(): string[] {
    const [language = ''] = getPlatform().system.locale.split('-');
    return LANGUAGES_THAT_BREAK_MODS.includes(language)
      ? ['-Duser.language=en', '-Duser.country=GB']
      : [];
  }

  #jvmOptions(): string[] {
    const { jvmArgs } = this.#effectiveOptions();
    if (jvmArgs) return [...LENIENT_JVM_ARGS, ...usableJvmArgs(jvmArgs)];
    const suggested = this.#arguments.buildDefaultUserJvmArguments();
    return usableJvmArgs(suggested.length > 0 ? suggested : DEFAULT_G1_JVM_ARGS);
  }

  #skinAgent(): string[] {
    const { compatibilityMode, dns, lan } = this.#options.instance;
    const jar = this.#surroundings.skinAgentJar;
    if (compatibilityMode || !existsSync(jar)) return [];
    return [
      `-javaagent:${jar}`,
      ...(dns ? ['-Dtarnwick.dns=true'] : []),
      ...(lan ? ['-Dtarnwick.lan=true'] : []),
    ];
  }

  #systemProperties(env: NodeJS.ProcessEnv): string[] {
    const { os } = this.#surroundings.platform;
    return [
      `-Djava.library.path=${this.#options.nativesDirectory}`,
      `-Dminecraft.launcher.brand=${LAUNCHER_NAME}`,
      `-Dminecraft.launcher.version=${VERSION}`,
      '-DMcEmu=net.minecraft.client.main.Main',
      ...(os === 'osx' ? this.#macProperties() : []),
      ...(os === 'windows' ? ['-Dos.name=Windows 10', '-Dos.version=10.0'] : []),
      ...(os === 'linux' ? this.#linuxProperties(env) : []),
      `-Dminecraft.client.jar=${this.#clientJar}`,
    ];
  }

  #macProperties(): string[] {
    const { version, instance } = this.#options;
    const { assetsDir, platform } = this.#surroundings;
    const isInRosetta = version.gameArch !== platform.arch;
    const icon = [
      path.join(assetsDir, 'virtual', 'legacy', 'icons', 'minecraft.icns'),
      path.join(assetsDir, 'icons', 'minecraft.icns'),
    ].find((file) => existsSync(file));
    return [
      // LWJGL 2 doesn't work with this option.
      ...(this.#usesLwjgl2 ? [] : ['-XstartOnFirstThread']),
      // In Rosetta, the window that Forge shows while it loads leaves an error that ends the game.
      ...(isInRosetta ? ['-Dfml.earlyprogresswindow=false'] : []),
      '-Dapple.laf.useScreenMenuBar=true',
      `-Xdock:name=${instance.name}`,
      ...(icon ? [`-Xdock:icon=${icon}`] : []),
    ];
  }

  #linuxProperties({ PATH = '' }: NodeJS.ProcessEnv): string[] {
    if (!this.#usesLwjgl2) return [];
    // LWJGL 2 learns the sizes of the screen from this program, or with this option from the X server.
    const hasXrandr = PATH.split(':').some((folder) => existsSync(path.join(folder, 'xrandr')));
    return hasXrandr ? [] : ['-DLWJGL_DISABLE_XRANDR=true'];
  }

  /** True for versions before 1.13. */
  get #usesLwjgl2(): boolean {
    return this.#options.version.libraries.some(({ name }) => name.startsWith('org.lwjgl.lwjgl:'));
  }

  /** For older versions that have named options, but no placeholders for the window size. */
  #windowSize(): string[] {
    const { width, height } = this.#options.instance.resolution ?? {};
    const isAskedFor = this.#arguments.names('${resolution_width}');
    if (!width || !height || isAskedFor || !this.#arguments.names('--username')) return [];
    return ['--width', String(width), '--height', String(height)];
  }

  /** For older versions, whose own arguments have no placeholder for a server. */
  #serverToJoin(): string[] {
    const { type, identifier } = this.#options.quickplay ?? {};
    if (type !== 'multiplayer' || !identifier || this.#arguments.names('quickPlayMultiplayer'))
      return [];
    const [host = '', port, ...more] = identifier.split(':');
    // With more colons it is an IPv6 address.
    if (port === undefined || more.length > 0) return ['--server', identifier];
    return ['--server', host, ...(port ? ['--port', port] : [])];
  }

  #environment(): NodeJS.ProcessEnv {
    const { extraEnv = {}, javaPath } = this.#options;
    const own = parseEnvVars(this.#effectiveOptions().envVars ?? '');
    const overridden = Object.keys(own).filter((name) => Object.hasOwn(extraEnv, name));
    if (overridden.length > 0) {
      log.info(`User env vars override launcher values: ${overridden.join(', ')}`);
    }
    const env = withoutJavaOptions(this.#surroundings.env);
    this.#setVariables(env, {
      ...extraEnv,
      ...own,
      MINECRAFT_JRE_LOCATION: path.dirname(path.dirname(javaPath)),
    });
    return env;
  }

  /** On Windows "PATH" and "Path" are one variable, and only one of them reaches the game. */
  #setVariables(env: NodeJS.ProcessEnv, variables: Record<string, string>): void {
    for (const [name, value] of Object.entries(variables)) {
      if (this.#surroundings.platform.os === 'windows') {
        for (const other of Object.keys(env)) {
          if (other.toLowerCase() === name.toLowerCase()) delete env[other];
        }
      }
      env[name] = value;
    }
  }

  #effectiveOptions() {
    return effectiveLaunchOptions(this.#options.instance, this.#surroundings.settings);
  }
}

/** Returns the conditions on which a version's arguments may depend, such as a set window size. */
function featuresOf({ instance, quickplay }: LaunchCommandOptions): Record<string, boolean> {
  const { width, height } = instance.resolution ?? {};
  return {
    is_demo_user: false,
    has_custom_resolution: Boolean(width && height),
    has_quick_plays_support: Boolean(quickplay?.quickPlayPath),
    is_quick_play_singleplayer: quickplay?.type === 'singleplayer',
    is_quick_play_multiplayer: quickplay?.type === 'multiplayer',
    is_quick_play_realms: quickplay?.type === 'realms',
  };
}
