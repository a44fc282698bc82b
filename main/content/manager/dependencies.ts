import { contentTypeOf, takesContent } from '../../../bridge/game-types.ts';
import { isKeptAside } from '../../../bridge/kept-aside.ts';
import type {
  ContentItem,
  ContentPlatform,
  Project,
  ProjectDependency,
  ProjectVersion,
} from '../../../bridge/records/content.ts';
import type {
  DependencyFailure,
  DependencyResolution,
  ProjectWithVersion,
  UnmetNeed,
} from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { getInstances } from '../../core/registry.ts';
import { instanceContentLoaders, loadersForItem } from '../platforms/instance-loaders.ts';
import type { PlatformClient } from '../platforms/platform-client.ts';
import { pickInstanceVersion } from '../platforms/version-choice.ts';
import { isPresent } from './content-folders.ts';
import { loadContentManifest } from './content-manifest.ts';
import { log, type ContentTools } from './content-tools.ts';
import { findProjectsOn } from './other-platform.ts';

/** Project ids on both platforms. On Quilt, Quilted Fabric API can stand in for Fabric API. */
const FABRIC_API_PROJECT_IDS: ReadonlySet<string> = new Set(['P7dR8mSH', '306612']);
const QUILTED_FABRIC_API_PROJECT_IDS = ['qvIfYCYJ', '634179'];

/** Looks up a version's dependencies, and then what those need in turn. Installs nothing. */
export async function resolveDependencies(
  instanceId: string,
  { project, version }: ProjectWithVersion,
  tools: ContentTools,
): Promise<DependencyResolution> {
  const resolution: DependencyResolution = {
    missingRequired: [],
    alreadyInstalledRequired: [],
    incompatibleInstalled: [],
    unresolvable: [],
  };
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return resolution;

  const findInstalled = await lookThroughContent(instance, [{ project, version }], tools);
  const finder = new DependencyFinder(instance, project.source, tools);
  const handled = new Set<string>();
  const queue = [...version.dependencies];
  for (const dep of queue) {
    const key = dep.projectId ?? dep.versionId;
    if (!key) continue;
    const known = findInstalled(key);
    // An author may declare just one version of the other mod as incompatible.
    const isMeant = !dep.versionId || dep.versionId === known?.versionId;
    if (dep.type === 'incompatible' && known && isMeant) {
      resolution.incompatibleInstalled.push({ dep, installed: known });
    }
    if (dep.type !== 'required' || handled.has(key)) continue;

    handled.add(key);
    if (known) {
      resolution.alreadyInstalledRequired.push({ dep });
      continue;
    }
    const found = await finder.find(dep);
    if (found.state === 'failed') {
      resolution.unresolvable.push({ dep, name: found.name, reason: found.reason });
    }
    if (found.state !== 'found') continue;
    if (findInstalled(found.project.id)) {
      resolution.alreadyInstalledRequired.push({ dep });
      continue;
    }
    resolution.missingRequired.push({ dep, project: found.project, version: found.version });
    queue.push(...found.version.dependencies);
  }
  return resolution;
}

/** Finds required dependencies that are installed but switched off. */
export async function findSwitchedOff(
  instance: InstanceRecord,
  wanted: readonly ProjectWithVersion[],
  tools: ContentTools,
): Promise<UnmetNeed[]> {
  if (loadContentManifest(instance.id).content.every(({ enabled }) => enabled)) return [];
  const findInstalled = await lookThroughContent(instance, wanted, tools);
  const needed = wanted.flatMap(({ version }) =>
    version.dependencies.flatMap(({ type, projectId = '' }) =>
      type === 'required' ? (findInstalled(projectId) ?? []) : [],
    ),
  );
  return [...new Set(needed)]
    .filter(({ enabled }) => !enabled)
    .map(({ name }) => ({ name, reason: 'switched-off' }));
}

/**
 * Returns a function that finds an installed item by project id, and prefers an enabled copy. The
 * id is the one on the platform of the `wanted` projects, even if the item comes from elsewhere.
 * Items that have no file or are kept aside don't count.
 */
export async function lookThroughContent(
  instance: InstanceRecord,
  wanted: readonly ProjectWithVersion[],
  { platforms }: ContentTools,
): Promise<(projectId: string) => ContentItem | undefined> {
  const present = loadContentManifest(instance.id)
    .content.filter((item) => isPresent(instance, item) && !isKeptAside(instance, item))
    .sort((a, b) => Number(a.enabled) - Number(b.enabled));
  const installed = new Map(present.map((item) => [item.projectId, item]));
  const isQuilt = instanceContentLoaders(instance).some((id) => id.toLowerCase() === 'quilt');
  const find = (projectId: string): ContentItem | undefined => {
    const canBeQuilted = isQuilt && FABRIC_API_PROJECT_IDS.has(projectId);
    const ids = [projectId, ...(canBeQuilted ? QUILTED_FABRIC_API_PROJECT_IDS : [])];
    const found = ids.flatMap((id) => installed.get(id) ?? []);
    return found.find(({ enabled }) => enabled) ?? found[0];
  };
  const isKnown = ({ projectId = '' }: ProjectDependency): boolean => Boolean(find(projectId));
  if (wanted.every(({ version }) => version.dependencies.every(isKnown))) return find;
  const platform = wanted[0]!.project.source;
  const projectOf = await findProjectsOn(platform, instance, present, platforms);
  for (const item of present) {
    const project = projectOf.get(item.filePath);
    if (project && !installed.get(project.projectId)?.enabled)
      installed.set(project.projectId, item);
  }
  return find;
}

type FoundDependency =
  | ({ state: 'found' } & ProjectWithVersion)
  /** The instance can't take this kind of content. */
  | { state: 'unneeded' }
  | { state: 'failed'; name?: string; reason: DependencyFailure };

/** Looks up dependencies on the platform that the wanted project is from. */
class DependencyFinder {
  readonly #instance: InstanceRecord;
  readonly #loaders: string[];
  readonly #source: ContentPlatform;
  readonly #client: PlatformClient;

  constructor(instance: InstanceRecord, source: ContentPlatform, { platforms }: ContentTools) {
    this.#instance = instance;
    this.#loaders = instanceContentLoaders(instance);
    this.#source = source;
    this.#client = platforms[source];
  }

  async find(dependency: ProjectDependency): Promise<FoundDependency> {
    try {
      return await this.#find(dependency);
    } catch (error) {
      log.warn('Failed to look up a dependency:', dependency, error);
      return { state: 'failed', reason: 'fetch-failed' };
    }
  }

  async #find({ projectId, versionId }: ProjectDependency): Promise<FoundDependency> {
    const named = versionId ? await this.#client.findVersion(versionId) : null;
    const id = projectId ?? named?.projectId;
    const project = id ? await this.#client.findProject(id) : null;
    // Modrinth may return another project whose slug equals the id of a deleted one.
    if (!project || project.id !== id) return { state: 'failed', reason: 'project-not-found' };

    const loaders = this.#loadersFor(project);
    if (!loaders) return { state: 'unneeded' };
    const gameVersion = await this.#gameVersion();
    const pinned = named?.projectId === project.id ? named : undefined;
    if (pinned && this.#fits(project, pinned, gameVersion)) {
      return { state: 'found', project, version: pinned };
    }
    // A pinned version may not fit: many authors pin the same one for all builds of their mod.
    const chosen = await this.#chooseVersion(project, { gameVersion, loaders }).catch(
      (error: unknown) => {
        if (!pinned) throw error;
        log.warn(`Failed to look up versions of ${project.id}:`, error);
        return undefined;
      },
    );
    const version = chosen ?? pinned;
    if (!version) return { state: 'failed', name: project.name, reason: 'no-compatible-version' };
    if (!takesContent(this.#instance, contentTypeOf(project, version)))
      return { state: 'unneeded' };
    if (!chosen) {
      log.warn(
        `Dependency ${project.id} pins version ${version.id}, tagged for neither ` +
          `${gameVersion} nor ${loaders.join('|')}; installing it anyway`,
      );
    }
    return { state: 'found', project, version };
  }

  #fits(project: Project, version: ProjectVersion, gameVersion: string): boolean {
    const type = contentTypeOf(project, version);
    const loaders = loadersForItem(type, this.#loaders, this.#source);
    return (
      takesContent(this.#instance, type) &&
      pickInstanceVersion([version], gameVersion, loaders) !== undefined
    );
  }

  async #chooseVersion(
    { id }: Project,
    { gameVersion, loaders }: { gameVersion: string; loaders: string[] },
  ): Promise<ProjectVersion | undefined> {
    const filter = { gameVersions: [gameVersion], loaders };
    return pickInstanceVersion(await this.#client.getVersions(id, filter), gameVersion, loaders);
  }

  /** Undefined for what the instance can't take. Some mods also exist as a data pack. */
  #loadersFor({ type, loaders }: Project): string[] | undefined {
    if (takesContent(this.#instance, type))
      return loadersForItem(type, this.#loaders, this.#source);
    return type === 'mod' && loaders.includes('datapack') ? ['datapack'] : undefined;
  }

  /** Fails if the game version is unknown, for example without a network. */
  async #gameVersion(): Promise<string> {
    const version = await getInstances().getGameVersion(this.#instance.id);
    if (!version) throw new Error(`The game version of ${this.#instance.id} is unknown`);
    return version;
  }
}
