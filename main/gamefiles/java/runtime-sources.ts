import type { JavaSource, ThirdPartyJavaProvider } from '../../../bridge/records/java.ts';
import { createLogger } from '../../base/log.ts';
import { FetchError } from '../../base/network/fetch-error.ts';
import { hasOnlyOldIntelGraphics } from '../../core/gpu-info.ts';
import { appSettings } from '../../core/settings.ts';
import {
  compareJavaVersions,
  JAVA_WRAPPER_COMPONENT,
  javaMajorFromVersionName,
} from './components.ts';
import type { DiscoClient, DiscoPackage } from './disco-client.ts';
import type { MojangRuntimes } from './mojang-runtimes.ts';
import { isOlderRuntime, olderJavaVersions } from './older-java.ts';
import { readProviderMetadata } from './provider-metadata.ts';
import type { RuntimeFolders } from './runtime-folders.ts';

const log = createLogger('Java');

/** The game vendor's own runtime, or a build of somebody else. */
export type RuntimeSource = { provider: 'mojang' } | { provider: 'disco'; pkg: DiscoPackage };

/** Knows who offers a runtime, and whom the player prefers. */
export class RuntimeSources {
  readonly #folders: RuntimeFolders;
  readonly #mojang: MojangRuntimes;
  readonly #disco: DiscoClient;
  /** The Java version that games expect of each runtime, by the runtime's name. */
  readonly #named = new Map<string, number>();

  constructor(options: { folders: RuntimeFolders; mojang: MojangRuntimes; disco: DiscoClient }) {
    this.#folders = options.folders;
    this.#mojang = options.mojang;
    this.#disco = options.disco;
  }

  /** Remembers which Java version a runtime has, in case the vendor's list doesn't name it. */
  expectMajor(component: string, major: number): void {
    this.#named.set(component, major);
  }

  /** The Java version of a runtime; null if unknown. */
  async findMajor(component: string): Promise<number | null> {
    return (
      javaMajorFromVersionName(this.#folders.installedVersion(component) ?? '') ??
      readProviderMetadata(this.#folders.providerFile(component))?.majorVersion ??
      (await this.#publishedMajor(component))
    );
  }

  async isAvailable(component: string): Promise<boolean> {
    if (await this.#mojang.isAvailable(component)) return true;
    return component !== JAVA_WRAPPER_COMPONENT && (await this.#askDisco(component)) !== null;
  }

  /** Returns where to download a runtime from. For an installed one, the source stays the same. */
  async choose(component: string): Promise<RuntimeSource | null> {
    // The name may come from a stranger's version description, and becomes the name of a folder.
    if (!this.#folders.isRuntimeName(component)) return null;
    const mojang = () => this.#askMojang(component);
    if (component === JAVA_WRAPPER_COMPONENT) return mojang();

    if (this.#folders.isInstalled(component)) {
      const installed = readProviderMetadata(this.#folders.providerFile(component));
      if (installed) {
        return fromDisco(await this.#pickPackage(component, installed));
      }
      const same = await mojang();
      if (same) return same;
    }

    const preference = await this.#preferenceFor(component);
    const distribution = preference === 'temurin' || preference === 'zulu' ? preference : undefined;
    const disco = () => this.#askDisco(component, distribution);
    const isDiscoFirst =
      distribution !== undefined || (preference !== 'mojang' && appSettings.preferThirdPartyJava);
    return isDiscoFirst
      ? ((await disco()) ?? (await mojang()))
      : ((await mojang()) ?? (await disco()));
  }

  /** Returns why a runtime isn't available: nobody offers it, or the services can't be reached. */
  whyNotAvailable(component: string): Error {
    const platform = this.#folders.platformOf(component);
    const platformKey = this.#folders.platformKeyOf(component);
    const cause = this.#mojang.unreachable ?? this.#disco.unreachable;
    if (cause instanceof FetchError && cause.isRetryable) {
      const message = `Java component ${component} can't be had now: ${cause.message}`;
      return new Error(message, { cause });
    }
    const machine = `${platform.os} ${platform.arch} (mojang key: ${platformKey})`;
    return new Error(`Java component ${component} is not available for ${machine}`);
  }

  /** A newer build of a third-party runtime. */
  async findUpdate(component: string): Promise<DiscoPackage | null> {
    const installed = readProviderMetadata(this.#folders.providerFile(component));
    if (!installed) return null;
    const { provider, javaVersion } = installed;
    const newest = await this.#pickPackage(component, installed);
    if (!newest || compareJavaVersions(newest.javaVersion, javaVersion) <= 0) return null;
    log.info(
      `Java runtime "${component}" has an update: ${javaVersion} -> ${newest.javaVersion} (${provider})`,
    );
    return newest;
  }

  async #askMojang(component: string): Promise<RuntimeSource | null> {
    return (await this.#mojang.isAvailable(component)) ? { provider: 'mojang' } : null;
  }

  async #askDisco(
    component: string,
    provider?: ThirdPartyJavaProvider,
  ): Promise<RuntimeSource | null> {
    const majorVersion = await this.#publishedMajor(component);
    if (majorVersion === null) return null;
    return fromDisco(await this.#pickPackage(component, { majorVersion, provider }));
  }

  #pickPackage(
    component: string,
    wanted: { majorVersion: number; provider?: ThirdPartyJavaProvider | undefined },
  ): Promise<DiscoPackage | null> {
    const platform = this.#folders.platformOf(component);
    const version = isOlderRuntime(component)
      ? olderJavaVersions(platform)
      : String(wanted.majorVersion);
    return this.#disco.pickPackage(version, platform, wanted.provider);
  }

  /** Players choose a source for each Java version, not for each component. */
  async #preferenceFor(component: string): Promise<JavaSource> {
    const major = await this.findMajor(component);
    const chosen = major !== null && appSettings.javaSourceOverrides[major];
    if (chosen) return chosen;
    // Builds of Java 8 since 8u60 say that they know Windows 10, and the last driver of such graphics
    // then refuses to draw. The game vendor's build is older.
    const isWindows = this.#folders.platform.os === 'windows';
    return major === 8 && isWindows && (await hasOnlyOldIntelGraphics()) ? 'mojang' : 'auto';
  }

  async #publishedMajor(component: string): Promise<number | null> {
    const info = await this.#mojang.getInfo(component);
    const published = info && javaMajorFromVersionName(info.version.name);
    return published ?? this.#named.get(component) ?? null;
  }
}

function fromDisco(pkg: DiscoPackage | null): RuntimeSource | null {
  return pkg && { provider: 'disco', pkg };
}
