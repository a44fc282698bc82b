/*
 * Holds the list of Java runtimes for the settings: components found through `api` are grouped
 * into rows, and the chosen source is kept for each major version. `open` starts the loading and
 * passes download and installation events on to the row that has the component. Rows report
 * changed files back, upon which the disk usage is measured again.
 */
import { errorMessage } from '../../../bridge/error-message.ts';
import { isIntelRuntime } from '../../../bridge/intel-runtimes.ts';
import type { JavaProvider, JavaSource } from '../../../bridge/records/java.ts';
import { api } from '../../base/api.ts';
import { javaMajorVersion } from '../../instance/settings/java/java-names.ts';
import { javaVersionOf } from '../../instance/settings/java/java-version.ts';
import { JavaRuntimeRow, type FoundComponent } from './java-runtime-row.svelte.ts';

/** The launcher's own Java runtimes, and the sources to install them from. */
export class JavaManager {
  #rows = $state.raw<readonly JavaRuntimeRow[]>([]);
  #isLoading = $state(true);
  #error = $state<string>();
  #diskUsage = $state(0);
  /**
   * Keyed by major version. A version without an entry has the source 'auto'.
   */
  #sources = $state.raw<Record<string, JavaProvider>>({});

  /** The newest first. */
  get rows(): readonly JavaRuntimeRow[] {
    return this.#rows;
  }

  get isLoading(): boolean {
    return this.#isLoading;
  }

  /** Why the runtimes could not be listed. */
  get error(): string | undefined {
    return this.#error;
  }

  /** In bytes; 0 when unknown. */
  get diskUsage(): number {
    return this.#diskUsage;
  }

  sourceOf({ major }: JavaRuntimeRow): JavaSource {
    return this.#sources[major] ?? 'auto';
  }

  /** Follows changes until the returned function is called. */
  open(): () => void {
    void this.load();
    void this.#loadSources();
    const subscriptions = [
      api.downloads.onProgress(({ instanceId, percentage }) => {
        // Other downloads report here too; an id that belongs to no row is ignored.
        this.#rowWith(instanceId)?.followProgress(percentage);
      }),
      api.java.onInstallComplete(({ component }) => {
        const row = this.#rowWith(component);
        // A row that is installing calls `markInstalled` itself, so the event matters only for
        // installations begun elsewhere.
        if (row && !row.isInstalling) void row.markInstalled(component);
      }),
    ];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }

  async load(): Promise<void> {
    this.#isLoading = true;
    this.#error = undefined;
    try {
      this.#rows = this.#group(await findComponents());
      // Not awaited, so the list appears before the checks and the measuring are done. If finding
      // the components fails, the former rows stay.
      for (const row of this.#rows) void row.verify();
      void this.#measure();
    } catch (error) {
      console.error('The Java runtimes are unknown:', error);
      this.#error = errorMessage(error) || 'Failed to load Java runtimes';
    } finally {
      this.#isLoading = false;
    }
  }

  /** Stores the source. Returns true if the installed runtime must be replaced by one from it. */
  async setSource(row: JavaRuntimeRow, source: JavaSource): Promise<boolean> {
    const before = this.#sources;
    const { [row.major]: _, ...others } = before;
    // Shown at once and taken back if storing fails. 'auto' is kept as a missing entry: with 17
    // set to 'zulu', choosing 'auto' for 17 drops that entry.
    this.#sources = source === 'auto' ? others : { ...others, [row.major]: source };
    try {
      await api.java.setSourcePreference(row.major, source);
    } catch (error) {
      console.error('The source of a Java runtime was not stored:', error);
      this.#sources = before;
      return false;
    }
    // From 'zulu' to 'temurin' needs a reinstallation; 'auto' accepts whatever is installed. An
    // unknown provider (null) differs from every named source, so it leads to a replacement.
    return row.isInstalled && source !== 'auto' && source !== row.provider;
  }

  /** Reinstalls a runtime from its new source. If it can't be removed, restores the old source. */
  async switchSource(row: JavaRuntimeRow, before: JavaSource): Promise<void> {
    // Must be read before `remove`, which leaves `row.installed` empty on success. `remove`
    // assigns new arrays, so this one stays whole.
    const components = row.installed;
    await row.remove();
    if (row.isInstalled) await this.setSource(row, before);
    else await row.installAll(components);
  }

  #rowWith(component: string): JavaRuntimeRow | undefined {
    return this.#rows.find((row) => row.has(component));
  }

  #group(found: readonly FoundComponent[]): JavaRuntimeRow[] {
    // Components whose version yields no major number get no row.
    const known = found.filter(({ version }) => javaMajorVersion(version) > 0);
    // The key is like "21 false" or "21 true", which keeps Intel runtimes in a row of their own.
    const groups = Map.groupBy(
      known,
      ({ name, version }) => `${javaMajorVersion(version)} ${isIntelRuntime(name)}`,
    );
    return Array.from(groups.values(), (components) => {
      // The row relies on this order: it installs the first available component. Names decide it,
      // compared as plain strings, not versions.
      const newestFirst = components.sort((a, b) => (a.name < b.name ? 1 : -1));
      const major = javaMajorVersion(newestFirst[0]!.version);
      return new JavaRuntimeRow(major, newestFirst, () => void this.#measure());
    }).sort((a, b) => b.major - a.major || (a.name < b.name ? -1 : 1));
  }

  async #measure(): Promise<void> {
    try {
      this.#diskUsage = await api.java.getDiskUsage();
    } catch (error) {
      console.error('The size of the Java runtimes is unknown:', error);
      this.#diskUsage = 0;
    }
  }

  async #loadSources(): Promise<void> {
    try {
      this.#sources = await api.java.getSourcePreferences();
    } catch (error) {
      // The sources stay as they were, at first empty, so that rows show 'auto'.
      console.error('The chosen sources of Java are unknown:', error);
    }
  }
}

async function findComponents(): Promise<FoundComponent[]> {
  // If one of the three lists fails, all of it fails, and `load` shows the error.
  const [installed, available, all] = await Promise.all([
    api.java.getInstalled(),
    api.java.getAvailable(),
    api.java.getAllComponents(),
  ]);
  // The set drops names that are in both lists, and keeps installed components that `all` lacks.
  return Promise.all(
    Array.from(new Set([...all, ...installed]), async (name) => {
      const isInstalled = installed.includes(name);
      return {
        name,
        isInstalled,
        isAvailable: available.includes(name) || isIntelRuntime(name),
        version: await javaVersionOf(name, { isInstalled }),
        provider: isInstalled ? await providerOf(name) : null,
      };
    }),
  );
}

async function providerOf(component: string): Promise<JavaProvider | null> {
  try {
    return await api.java.getProvider(component);
  } catch {
    // The runtime is shown without its source.
    return null;
  }
}
