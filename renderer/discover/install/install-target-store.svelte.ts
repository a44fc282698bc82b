import { SvelteSet } from 'svelte/reactivity';
import type { GameType } from '../../../bridge/game-types.ts';
import { isKeptAside } from '../../../bridge/kept-aside.ts';
import type { Project, ProjectVersion } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { api } from '../../base/api.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import type { NewInstanceDefaults } from '../compatibility.ts';
import { QuestionStore } from '../question-store.svelte.ts';

interface InstallTarget {
  project: Pick<Project, 'id' | 'name' | 'type' | 'iconUrl'>;
  /** The versions of the project that may be installed. */
  versions: readonly ProjectVersion[];
  /** The ids of the instances that have the project already. */
  installedIn: ReadonlySet<string>;
}

/** Asks which instance to install to. Also holds the game version and loader for a new instance. */
class InstallTargetStore extends QuestionStore<InstallTarget, string | null> {
  #newInstanceDefaults = $state.raw<NewInstanceDefaults>();

  get defaultMinecraftVersion(): string | undefined {
    return this.#newInstanceDefaults?.minecraftVersion;
  }

  get defaultLoader(): GameType {
    return this.#newInstanceDefaults?.loader ?? 'vanilla';
  }

  /** Returns the id of the chosen instance, or null if the user chooses none. */
  pickInstance(
    project: InstallTarget['project'],
    versions: readonly ProjectVersion[],
  ): Promise<string | null> {
    const installedIn = new SvelteSet<string>();
    for (const instance of instancesStore.instances) {
      const { id } = instance;
      void hasProject(instance, project.id).then((isThere) => isThere && installedIn.add(id));
    }
    return this.open({ project, versions, installedIn });
  }

  /** The defaults apply only to the next new instance. */
  setNewInstanceDefaults(defaults: NewInstanceDefaults): void {
    this.#newInstanceDefaults = defaults;
  }

  clearNewInstanceDefaults(): void {
    this.#newInstanceDefaults = undefined;
  }
}

async function hasProject(instance: InstanceRecord, wantedId: string): Promise<boolean> {
  try {
    const { content } = await api.content.manifest.get(instance.id);
    return content.some((item) => item.projectId === wantedId && !isKeptAside(instance, item));
  } catch (error) {
    console.warn('The content of an instance is unknown:', error);
    return false;
  }
}

export const installTargetStore = new InstallTargetStore(null);
