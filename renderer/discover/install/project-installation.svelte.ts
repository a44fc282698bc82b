import { onDestroy } from 'svelte';
import type { Project, ProjectFile, ProjectVersion } from '../../../bridge/records/content.ts';
import type { ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { api } from '../../base/api.ts';
import { navigateTo } from '../../base/routing/navigation-store.svelte.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { m } from '../../messages/messages.ts';
import { pickBestVersion } from '../compatibility.ts';
import { chooseDependencies } from './choose-dependencies.ts';
import { installTargetStore } from './install-target-store.svelte.ts';
import { tellInstallFailure } from './tell-install-failure.ts';

interface Wanted {
  /** The newest first. */
  findVersions: () => readonly ProjectVersion[] | Promise<readonly ProjectVersion[]>;
  /** Exactly this one; otherwise the best for the instance. */
  chosen?: ProjectVersion | undefined;
  /** Without one that exists, the user is asked. A modpack makes its own. */
  instanceId?: string | undefined;
}

/**
 * Installs the project of a card or a page, one version at a time, and tells the user what goes
 * wrong. Create it in the component.
 */
export class ProjectInstallation {
  #isRunning = $state(false);
  #versionId = $state<string | null>(null);
  /** Of the last installation: the back end may go on with it. */
  #instanceId = $state<string>();
  #isOnScreen = true;

  constructor() {
    onDestroy(() => (this.#isOnScreen = false));
  }

  get isBusy(): boolean {
    const id = this.#instanceId;
    return this.#isRunning || (id !== undefined && downloadsStore.isInstanceInstalling(id));
  }

  /** The version that is being installed. */
  get versionId(): string | null {
    return this.#versionId;
  }

  /** 0 to 100. */
  get progress(): number {
    const row = this.#instanceId && downloadsStore.getInstanceDownload(this.#instanceId);
    return (row && row.percentage) || 0;
  }

  /** Answers whether the project is installed now. */
  async install(project: Project, wanted: Wanted): Promise<boolean> {
    if (this.isBusy || project.source === 'local') return false;
    this.#isRunning = true;
    this.#instanceId = undefined;
    this.#versionId = wanted.chosen?.id ?? null;
    try {
      const request = await this.#prepare(project, wanted);
      if (!request || !(await this.#run(request))) return false;
      if (project.type === 'modpack' && this.#isOnScreen) navigateTo('library');
      return true;
    } catch (error) {
      console.error(`"${project.name}" could not be installed:`, error);
      tellInstallFailure(project.name, error);
      return false;
    } finally {
      this.#isRunning = false;
      this.#versionId = null;
    }
  }

  /** Undefined when the user thinks better of it. */
  async #prepare(
    project: Project,
    { findVersions, chosen, instanceId }: Wanted,
  ): Promise<ModpackInstallRequest | undefined> {
    const candidates = chosen ? [chosen] : await findVersions();
    const [newest] = candidates;
    if (!newest) throw new Error(m.versions_none_available());
    if (project.type === 'modpack') {
      if (!fileOf(newest)?.url) {
        throw new Error(m.install_fail_manual_download({ mods: project.name }));
      }
      return requestFor(project, newest, await api.instances.allocateId(project.name));
    }
    const instance = await chooseInstance(project, candidates, instanceId);
    if (!instance) return undefined;
    const version = pickBestVersion(candidates, project.type, instance) ?? newest;
    this.#versionId = version.id;
    const dependencies = await chooseDependencies(instance.id, version, project);
    return dependencies
      ? { ...requestFor(project, version, instance.id), dependencies }
      : undefined;
  }

  async #run(request: ModpackInstallRequest): Promise<boolean> {
    const { instanceId, projectName, contentType } = request;
    this.#instanceId = instanceId;
    this.#versionId = request.versionId;
    // What is under way already has its row, and keeps it.
    const hasOwnRow = !downloadsStore.isUnderWay(instanceId);
    if (hasOwnRow) {
      downloadsStore.setInstanceDownloadName(instanceId, projectName, request.iconUrl, {
        kind: contentType === 'modpack' ? 'install' : 'content',
      });
    }
    try {
      const result = await api.installation.start(request);
      if (result.success) {
        if (hasOwnRow && downloadsStore.isUnderWay(instanceId)) {
          downloadsStore.notifyCompletionExternal(instanceId);
        }
        return true;
      }
      if (result.surfaced) return false;
      throw new Error(result.error);
    } catch (error) {
      if (hasOwnRow) downloadsStore.removeInstanceDownload(instanceId);
      throw error;
    }
  }
}

async function chooseInstance(
  project: Project,
  versions: readonly ProjectVersion[],
  wantedId: string | undefined,
): Promise<InstanceRecord | undefined> {
  const wanted = wantedId && instancesStore.getById(wantedId);
  if (wanted) return wanted;
  const picked = await installTargetStore.pickInstance(project, versions);
  return picked === null ? undefined : instancesStore.getById(picked);
}

function requestFor(
  project: Project,
  version: ProjectVersion,
  instanceId: string,
): ModpackInstallRequest {
  const file = fileOf(version);
  return {
    instanceId,
    filename: file?.filename || `${project.name}.mrpack`,
    // A file that only the platform's own pages offer has no address. The back end says so.
    downloadUrl: file?.url ?? undefined,
    projectId: project.id,
    versionId: version.id,
    source: project.source as ModpackInstallRequest['source'],
    projectName: project.name,
    iconUrl: project.iconUrl,
    contentType: project.type,
    versionDatePublished: version.datePublished,
  };
}

function fileOf({ files }: ProjectVersion): ProjectFile | undefined {
  return files.find(({ primary }) => primary) ?? files[0];
}
