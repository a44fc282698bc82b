/*
 * Collects the Java runtimes offered for an instance, with the major version of each. A load
 * gathers everything first and then replaces the whole result in one assignment, from which the
 * sorted list is derived, so names and versions always belong together. If a load fails, the
 * previous result stays.
 */
import { isIntelRuntime } from '../../../../bridge/intel-runtimes.ts';
import { api } from '../../../base/api.ts';
import { javaMajorVersion } from './java-names.ts';
import { javaVersionOf } from './java-version.ts';

interface Found {
  installed: readonly string[];
  available: readonly string[];
  /** The runtime that the instance's game version asks for; null if unknown. */
  recommended: string | null;
  majors: ReadonlyMap<string, number>;
}

/** The Java runtimes that an instance can be given. */
export class JavaRuntimes {
  #found = $state.raw<Found>({
    installed: [],
    available: [],
    recommended: null,
    majors: new Map(),
  });
  /**
   * Numbers the loads, so that one overtaken by a later one can be recognized.
   */
  #loads = 0;

  /** The newest first. */
  readonly components: readonly string[] = $derived(
    [...new Set([...this.#found.available, ...this.#found.installed])].sort(
      (a, b) => this.majorOf(b) - this.majorOf(a) || (a < b ? 1 : -1),
    ),
  );

  get recommended(): string | null {
    return this.#found.recommended;
  }

  isInstalled(component: string): boolean {
    return this.#found.installed.includes(component);
  }

  /** 0 when it is unknown. */
  majorOf(component: string | null | undefined): number {
    // A missing component is looked up as '' and gives 0, like an unknown name, so such runtimes
    // sort last.
    return this.#found.majors.get(component ?? '') ?? 0;
  }

  async load(instanceId: string): Promise<void> {
    const load = ++this.#loads;
    try {
      const [everything, available, recommended] = await Promise.all([
        api.java.getInstalled(),
        api.java.getAvailable(),
        api.game.getRecommendedJavaComponent(instanceId),
      ]);
      // Doesn't offer Intel runtimes on ARM machines: the launcher itself uses them where needed.
      const installed = everything.filter((name) => !isIntelRuntime(name));
      const components = new Set([...available, ...installed]);
      // The recommended runtime may be in neither list. It is added so that its major version is
      // known, but it doesn't appear in `components` for that reason.
      if (recommended) components.add(recommended);
      const majors = new Map(
        await Promise.all(
          Array.from(components, async (component) => {
            const isInstalled = installed.includes(component);
            const version = await javaVersionOf(component, { isInstalled });
            return [component, javaMajorVersion(version)] as const;
          }),
        ),
      );
      // If load 1 answers after load 2 has started, 1 no longer equals the counter and its result
      // is dropped.
      if (load === this.#loads) this.#found = { installed, available, recommended, majors };
    } catch (error) {
      console.error('Failed to load Java runtimes:', error);
    }
  }
}
