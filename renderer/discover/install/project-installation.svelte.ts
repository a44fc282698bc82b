import { onDestroy } from 'svelte';
import { SvelteMap } from 'svelte/reactivity';
import { contentTypeOf } from '../../../bridge/game-types.ts';
import { lastPlayedOf } from '../../../bridge/last-played.ts';
import { mainFileOf } from '../../../bridge/main-file.ts';
import type { Project, ProjectVersion } from '../../../bridge/records/content.ts';
import type { ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { api } from '../../base/api.ts';
import { navigateTo } from '../../base/routing/navigation-store.svelte.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { m } from '../../messages/messages.ts';
import { instanceCompatibility, pickBestVersion, takesVersion } from '../compatibility.ts';
import { chooseDependencies } from './choose-dependencies.ts';
import { installTargetStore } from './install-target-store.svelte.ts';
import { tellInstallFailure } from './tell-install-failure.ts';
import { tellMissingShaderMod } from './tell-missing-shader-mod.ts';

interface Wanted {
  /** The newest first. */
  findVersions: () => readonly ProjectVersion[] | Promise<readonly ProjectVersion[]>;
  /** The version to install. Without it, the best one for the instance is installed. */
  chosen?: ProjectVersion | undefined;
}

/** What a card or a page offers to install. */
interface Offer {
  project: Project | null;
  /** The instance to install to. Without it, the user is asked for one. A modpack makes its own. */
  instanceId?: string | undefined;
}

interface Begun {
  isRunning: boolean;
  versionId: string | null;
  /** Stays set if a modpack fails to install, so that `isBusy` notices a retry in the library. */
  instanceId?: string;
}

/** The installations, by `keyOf`. They go on when the card or page that began them is closed. */
const begun = new SvelteMap<string, Begun>();

/** Each instance's last installation. The next waits, so that no dependency is installed twice. */
const turns = new Map<string, Promise<void>>();

/**
 * Installs the project of a card or a page, one version at a time, and tells the user what goes
 * wrong. Create the object in a component's script, since it uses `onDestroy`.
 */
export class ProjectInstallation {
  readonly #offer: () => Offer;
  readonly #key = $derived.by(() => keyOf(this.#offer()));
  #isOnScreen = true;

  constructor(offer: () => Offer) {
    this.#offer = offer;
    onDestroy(() => (this.#isOnScreen = false));
  }

  get isBusy(): boolean {
    const { isRunning = false, instanceId } = begun.get(this.#key) ?? {};
    return (
      isRunning || (instanceId !== undefined && downloadsStore.isInstanceInstalling(instanceId))
    );
  }

  /** The version that is being installed. */
  get versionId(): string | null {
    const known = begun.get(this.#key);
    return known?.isRunning ? known.versionId : null;
  }

  /** 0 to 100. */
  get progress(): number {
    const { instanceId } = begun.get(this.#key) ?? {};
    const row = instanceId && downloadsStore.getInstanceDownload(instanceId);
    return (row && row.percentage) || 0;
  }

  /** Returns whether the project is installed now. */
  async install(wanted: Wanted): Promise<boolean> {
    const offer = this.#offer();
    const { project } = offer;
    if (!project || this.isBusy) return false;
    const key = this.#key;
    let state: Begun = { isRunning: true, versionId: wanted.chosen?.id ?? null };
    const note = (news: Partial<Begun>): void => {
      state = { ...state, ...news };
      begun.set(key, state);
    };
    note({});
    const ended = Promise.withResolvers<void>();
    const takeTurn = (instanceId: string): Promise<void> | undefined => {
      const earlier = turns.get(instanceId);
      turns.set(instanceId, ended.promise);
      return earlier;
    };
    try {
      const request = await prepare({ ...offer, project }, wanted, takeTurn);
      if (!request) return false;
      note({ versionId: request.versionId, instanceId: request.instanceId });
      if (!(await run(request))) return false;
      if (request.contentType === 'shader') void tellMissingShaderMod(request.instanceId);
      const isOnScreen = this.#isOnScreen && this.#key === key;
      if (project.type === 'modpack' && isOnScreen) navigateTo('library');
      return true;
    } catch (error) {
      console.error(`"${project.name}" could not be installed:`, error);
      tellInstallFailure(project.name, error);
      return false;
    } finally {
      ended.resolve();
      if (project.type === 'modpack') note({ isRunning: false });
      else begun.delete(key);
    }
  }
}

function keyOf({ project, instanceId }: Offer): string {
  return project ? JSON.stringify([project.source, project.id, instanceId]) : '';
}

/** Undefined when the user cancels. */
async function prepare(
  { project, instanceId }: Offer & { project: Project },
  { findVersions, chosen }: Wanted,
  takeTurn: (instanceId: string) => Promise<void> | undefined,
): Promise<ModpackInstallRequest | undefined> {
  const candidates = chosen ? [chosen] : await findVersions();
  const [newest] = candidates;
  if (!newest) throw new Error(m.versions_none_available());
  if (project.type === 'modpack') {
    if (!mainFileOf(newest)?.url) {
      throw new Error(m.install_fail_manual_download({ mods: project.name }));
    }
    const unfinished = findUnfinished(newest, project);
    return unfinished
      ? { ...requestFor(project, newest, unfinished.id), mode: 'update', force: true }
      : requestFor(project, newest, await api.instances.allocateId(project.name));
  }
  const offered = instanceId === undefined ? undefined : instancesStore.getById(instanceId);
  const findTaken = (target: InstanceRecord): ProjectVersion | undefined =>
    candidates.find((version) => takesVersion(target, project.type, version));
  const isTaken = offered && findTaken(offered);
  const instance = isTaken ? offered : await pickInstance(project, candidates);
  if (!instance) return undefined;
  const version =
    pickBestVersion(candidates, project.type, instance) ?? findTaken(instance) ?? newest;
  // Warns if a mod or world doesn't fit the instance, unless `pickInstance` has warned already.
  const isRisky = project.type === 'mod' || project.type === 'world';
  const fit = isTaken && isRisky && instanceCompatibility(instance, project.type, candidates);
  const mismatch = fit && !fit.compatible ? fit.reason : undefined;
  await takeTurn(instance.id);
  const dependencies = await chooseDependencies(instance.id, version, project, { mismatch });
  return dependencies ? { ...requestFor(project, version, instance.id), dependencies } : undefined;
}

/** Returns an instance where installing this version didn't finish: the next attempt reuses it. */
function findUnfinished({ id }: ProjectVersion, { source }: Project): InstanceRecord | undefined {
  return instancesStore.instances.find(
    (instance) =>
      instance.modpackInfo?.versionId === id &&
      instance.modpackInfo.source === source &&
      instance.installComplete === false &&
      !instance.unfinishedImport &&
      !lastPlayedOf(instance),
  );
}

async function pickInstance(
  project: Project,
  versions: readonly ProjectVersion[],
): Promise<InstanceRecord | undefined> {
  const picked = await installTargetStore.pickInstance(project, versions);
  return picked === null ? undefined : instancesStore.getById(picked);
}

/** Returns false for a failure that the user knows of already, and throws any other. */
async function run(request: ModpackInstallRequest): Promise<boolean> {
  const { instanceId, projectName, contentType } = request;
  // If other work in the instance is under way, its row in the downloads stays as it is.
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

function requestFor(
  project: Project,
  version: ProjectVersion,
  instanceId: string,
): ModpackInstallRequest {
  const file = mainFileOf(version);
  return {
    instanceId,
    filename: file?.filename || `${project.name}.mrpack`,
    // A file that must be downloaded by hand has no address. The back end reports that.
    downloadUrl: file?.url ?? undefined,
    projectId: project.id,
    versionId: version.id,
    source: project.source,
    projectName: project.name,
    iconUrl: project.iconUrl,
    contentType: contentTypeOf(project, version),
    versionDatePublished: version.datePublished,
  };
}
