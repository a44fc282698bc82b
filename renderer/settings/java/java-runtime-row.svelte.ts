import { isIntelRuntime } from '../../../bridge/intel-runtimes.ts';
import type { JavaProvider } from '../../../bridge/records/java.ts';
import { api } from '../../base/api.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { summariseFileFailures } from '../../library/downloads/failure-texts.ts';
import { m } from '../../messages/messages.ts';

/** What is known of a runtime component, such as "java-runtime-gamma". */
export interface FoundComponent {
  name: string;
  isInstalled: boolean;
  /** It can be installed on this system. */
  isAvailable: boolean;
  version: string;
  provider: JavaProvider | null;
}

/**
 * All runtimes of one major version of Java, which the user sees as one. On a machine with an ARM
 * processor, runtimes for Intel have a row of their own.
 */
export class JavaRuntimeRow {
  readonly major: number;
  readonly #components: readonly string[];
  readonly #available: readonly string[];
  readonly #onChange: () => void;
  #installed = $state.raw<readonly string[]>([]);
  #version = $state('');
  #provider = $state<JavaProvider | null>(null);
  #progress = $state<number>();
  #isVerifying = $state(false);
  #isDamaged = $state(false);
  #failure = $state<string>();
  #refusal = $state<string>();
  /** Components that are missing after a failed installation. `retry` installs them. */
  #unfinished: readonly string[] = [];

  /** `found` has the newest component first. `onChange` is called when files on disk changed. */
  constructor(major: number, found: readonly FoundComponent[], onChange: () => void) {
    const shown = found.find(({ isInstalled }) => isInstalled) ?? found[0];
    this.major = major;
    this.#components = found.map(({ name }) => name);
    this.#available = found.filter(({ isAvailable }) => isAvailable).map(({ name }) => name);
    this.#installed = found.filter(({ isInstalled }) => isInstalled).map(({ name }) => name);
    this.#version = shown?.version ?? '';
    this.#provider = shown?.isInstalled ? shown.provider : null;
    this.#onChange = onChange;
  }

  get name(): string {
    const isForIntel = this.#components.some(isIntelRuntime);
    const label = isForIntel ? m.java_runtime_label_intel : m.java_runtime_label;
    return label({ version: this.major });
  }

  get installed(): readonly string[] {
    return this.#installed;
  }

  get isInstalled(): boolean {
    return this.#installed.length > 0;
  }

  get isAvailable(): boolean {
    return this.#available.length > 0;
  }

  /** Without the number of the build. */
  get version(): string {
    return this.#version.split('+')[0]!;
  }

  get provider(): JavaProvider | null {
    return this.#provider;
  }

  get isInstalling(): boolean {
    return this.#progress !== undefined;
  }

  /** 0 to 100, while it is being installed. */
  get progress(): number {
    return this.#progress ?? 0;
  }

  get isVerifying(): boolean {
    return this.#isVerifying;
  }

  get isDamaged(): boolean {
    return this.#isDamaged;
  }

  /** Why the last installation failed. */
  get failure(): string | undefined {
    return this.#failure;
  }

  /** Why the runtime could not be removed. */
  get refusal(): string | undefined {
    return this.#refusal;
  }

  has(component: string): boolean {
    return this.#components.includes(component);
  }

  followProgress(percentage: number): void {
    if (this.isInstalling) this.#progress = Math.round(percentage);
  }

  install(): Promise<void> {
    return this.installAll(this.#available.slice(0, 1));
  }

  retry(): Promise<void> {
    return this.installAll(this.#unfinished);
  }

  /** Installs each runtime again, from the source that it came from. */
  repair(): Promise<void> {
    return this.installAll(this.#installed);
  }

  async installAll(components: readonly string[]): Promise<void> {
    if (this.isInstalling || components.length === 0) return;
    this.#progress = 0;
    this.#failure = undefined;
    this.#refusal = undefined;
    this.#isDamaged = false;
    this.#unfinished = components;
    for (const component of components) {
      this.#failure = await this.#install(component);
      if (this.#failure) break;
      await this.markInstalled(component);
      this.#unfinished = this.#unfinished.slice(1);
    }
    this.#progress = undefined;
  }

  /** Also called when the launch of a game has installed the component. */
  async markInstalled(component: string): Promise<void> {
    if (!this.#installed.includes(component)) this.#installed = [component, ...this.#installed];
    const [provider, version] = await Promise.allSettled([
      api.java.getProvider(component),
      api.java.getInstalledVersion(component),
    ]);
    this.#provider = provider.status === 'fulfilled' ? provider.value : null;
    if (version.status === 'fulfilled' && version.value) this.#version = version.value;
    this.#onChange();
  }

  /** Deletes the installed runtimes. If one can't be deleted, `refusal` says why. */
  async remove(): Promise<void> {
    this.#refusal = undefined;
    for (const component of this.#installed) {
      this.#installed = this.#installed.filter((each) => each !== component);
      const refusal = await deleteRuntime(component);
      if (refusal === undefined) continue;
      this.#refusal = refusal;
      this.#installed = [component, ...this.#installed];
    }
    if (!this.isInstalled) {
      this.#provider = null;
      this.#isDamaged = false;
    }
    this.#onChange();
  }

  async verify(): Promise<void> {
    if (!this.isInstalled || this.isInstalling) return;
    this.#isVerifying = true;
    this.#isDamaged = false;
    try {
      for (const component of this.#installed) {
        const { error, missing, mismatched } = await api.java.verify(component);
        const isDamaged = !error && missing.length + mismatched.length > 0;
        if (isDamaged && this.#installed.includes(component)) this.#isDamaged = true;
      }
    } catch (error) {
      console.error(`Java ${this.major} could not be checked:`, error);
    } finally {
      this.#isVerifying = false;
    }
  }

  /** Returns the reason for a failure. */
  async #install(component: string): Promise<string | undefined> {
    downloadsStore.setInstanceDownloadName(component, this.name, undefined, {
      cancellable: false,
      kind: 'java',
    });
    try {
      const result = await api.java.install(component);
      if (result.success) return undefined;
      removeUnreportedDownload(component);
      if (result.antivirusSuspected) return m.settings_java_install_failed_antivirus();
      if (result.failure) return summariseFileFailures(result.failure).summary;
    } catch (error) {
      removeUnreportedDownload(component);
      console.error(`Java ${this.major} could not be installed:`, error);
    }
    return m.settings_java_install_failed();
  }
}

/** Removes the download row of a refused installation: no event reports its end. */
function removeUnreportedDownload(component: string): void {
  if (downloadsStore.isUnderWay(component)) downloadsStore.removeInstanceDownload(component);
}

/** Returns the reason for a failure. */
async function deleteRuntime(component: string): Promise<string | undefined> {
  try {
    const answer = await api.java.delete(component);
    if (answer.success) return undefined;
    console.warn(`${component} was not deleted:`, answer.error);
    if (answer.errorCode === 'instance_running') return m.settings_java_in_use();
    return `${m.common_delete_failed()}: ${answer.error}`;
  } catch (error) {
    console.error(`${component} was not deleted:`, error);
    return m.common_delete_failed();
  }
}
