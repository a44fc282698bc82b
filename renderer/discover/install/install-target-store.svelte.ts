import type { GameType } from '../../../bridge/game-types.ts';
import type { Project, ProjectVersion } from '../../../bridge/records/content.ts';
import { api } from '../../base/api.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import type { NewInstanceDefaults } from '../compatibility.ts';
import { QuestionStore } from '../question-store.svelte.ts';

interface InstallTarget {
  project: Pick<Project, 'id' | 'name' | 'type' | 'iconUrl'>;
  /** Of the project; those that would be installed. */
  versions: readonly ProjectVersion[];
}

/** Which instance an installation goes to, and what a new one made for it starts with. */
class InstallTargetStore extends QuestionStore<InstallTarget, string | null> {
  #installedIn = $state.raw<ReadonlySet<string>>(new Set());
  #newInstanceDefaults = $state.raw<NewInstanceDefaults>();

  /** The ids of the instances that have the project already. */
  get installedIn(): ReadonlySet<string> {
    return this.#installedIn;
  }

  get defaultMinecraftVersion(): string | undefined {
    return this.#newInstanceDefaults?.minecraftVersion;
  }

  get defaultLoader(): GameType {
    return this.#newInstanceDefaults?.loader ?? 'vanilla';
  }

  /** Answers the id of the instance that the user picks. */
  pickInstance(
    project: InstallTarget['project'],
    versions: readonly ProjectVersion[],
  ): Promise<string | null> {
    const picked = this.open({ project, versions });
    this.#installedIn = new Set();
    for (const { id } of instancesStore.instances) void this.#lookInto(id);
    return picked;
  }

  /** For the next new instance. */
  setNewInstanceDefaults(defaults: NewInstanceDefaults): void {
    this.#newInstanceDefaults = defaults;
  }

  clearNewInstanceDefaults(): void {
    this.#newInstanceDefaults = undefined;
  }

  async #lookInto(instanceId: string): Promise<void> {
    const asked = this.payload;
    try {
      const { content } = await api.content.manifest.get(instanceId);
      if (this.payload !== asked) return;
      if (!content.some(({ projectId }) => projectId === asked?.project.id)) return;
      this.#installedIn = new Set([...this.#installedIn, instanceId]);
    } catch (error) {
      console.warn('The content of an instance is unknown:', error);
    }
  }
}

export const installTargetStore = new InstallTargetStore(null);
