import { chmodSync, existsSync, readFileSync, renameSync, statSync } from 'node:fs';
import path from 'node:path';
import { componentOf, isIntelRuntime } from '../../../bridge/intel-runtimes.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { runsIntelPrograms, type Platform } from '../libraries/platform.ts';
import { isComponentName, JAVA_WRAPPER_COMPONENT } from './components.ts';

const log = createLogger('Java');

const PLATFORM_KEYS: Record<string, string> = {
  'linux x64': 'linux',
  'linux x86': 'linux-i386',
  'osx x64': 'mac-os',
  'osx arm64': 'mac-os-arm64',
  'windows x64': 'windows-x64',
  'windows x86': 'windows-x86',
  'windows arm64': 'windows-arm64',
};

/** The platform's name in the game vendor's lists of runtimes. */
export function runtimePlatformKey({ os, arch }: Platform): string {
  return PLATFORM_KEYS[`${os} ${arch}`] ?? `${os}-${arch}-unsupported`;
}

/** Where the files of installed runtimes lie. Names must have passed `isRuntimeName`. */
export class RuntimeFolders {
  readonly root: string;
  readonly platform: Platform;
  /** Runtimes that `#putBack` has checked. A second check could disturb a running installation. */
  readonly #seen = new Set<string>();

  constructor(root: string, platform: Platform) {
    this.root = root;
    this.platform = platform;
  }

  isRuntimeName(name: unknown): name is string {
    if (typeof name !== 'string' || !isComponentName(componentOf(name))) return false;
    return !isIntelRuntime(name) || runsIntelPrograms(this.platform);
  }

  platformOf(component: string): Platform {
    return isIntelRuntime(component) ? { ...this.platform, arch: 'x64' } : this.platform;
  }

  platformKeyOf(component: string): string {
    return runtimePlatformKey(this.platformOf(component));
  }

  /** Returns the folder to delete with a runtime. On ARM, an Intel build has its own folder. */
  everythingOf(component: string): string {
    if (runsIntelPrograms(this.platform)) return this.#beside(component);
    return path.join(this.root, component);
  }

  /** The folder with the runtime's own files. */
  component(component: string): string {
    return path.join(this.#beside(component), componentOf(component));
  }

  /** Where the old files lie while a newer build takes their place. */
  replaced(component: string): string {
    return `${this.component(component)}.old`;
  }

  integrityManifest(component: string): string {
    return path.join(this.#beside(component), `${componentOf(component)}.sha1`);
  }

  versionFile(component: string): string {
    return path.join(this.#beside(component), '.version');
  }

  /** Only third-party runtimes have this record. */
  providerFile(component: string): string {
    return path.join(this.#beside(component), 'provider.json');
  }

  /** The Java executable, whether it exists or not. */
  executable(component: string): string {
    const folder = this.component(component);
    if (component === JAVA_WRAPPER_COMPONENT) return path.join(folder, 'MinecraftJava.exe');
    switch (this.platform.os) {
      case 'osx':
        return path.join(folder, 'jre.bundle', 'Contents', 'Home', 'bin', 'java');
      case 'windows':
        return path.join(folder, 'bin', 'javaw.exe');
      case 'linux':
        return path.join(folder, 'bin', 'java');
    }
  }

  /** The real `javaw.exe`, if the graphics-card wrapper stands in for it. */
  replacedExecutable(component: string): string {
    return path.join(this.component(component), 'bin', REPLACED_JAVA);
  }

  isInstalled(component: string): boolean {
    if (!this.#seen.has(component)) this.#putBack(component);
    this.#seen.add(component);
    return existsSync(this.executable(component));
  }

  /** Some copies and backups lose the executable bit, and then no game starts. */
  restoreExecutableBit(component: string): void {
    const file = this.executable(component);
    if (this.platform.os === 'windows' || !existsSync(file)) return;
    if ((statSync(file).mode & 0o111) === 0) chmodSync(file, 0o755);
  }

  installedVersion(component: string): string | null {
    try {
      return readFileSync(this.versionFile(component), 'utf8').trim() || null;
    } catch {
      // The runtime isn't installed, or its version wasn't noted.
      return null;
    }
  }

  /** Puts the old runtime back if the launcher was killed while replacing it. */
  #putBack(component: string): void {
    const [folder, replaced] = [this.component(component), this.replaced(component)];
    if (existsSync(folder) || !existsSync(replaced)) return;
    try {
      renameSync(replaced, folder);
    } catch (error) {
      log.warn(`The Java runtime in ${replaced} could not be put back:`, errorMessage(error));
    }
  }

  #beside(component: string): string {
    return path.join(this.root, componentOf(component), this.platformKeyOf(component));
  }
}

export const REPLACED_JAVA = 'javaw.exe.orig';
