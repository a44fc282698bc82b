import type { Project, ProjectVersion } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { gameVersionOf } from '../../library/instances/instances-store.svelte.ts';
import { instanceLoaders } from '../compatibility.ts';
import { getVersions } from '../platform-requests.ts';

interface Filter {
  gameVersions?: string[];
  loaders?: string[];
}

/**
 * Returns the versions that fit the instance, or else those for its loader, or else all versions.
 * Authors sometimes name too few game versions, so a version that doesn't seem to fit may work.
 */
export async function findVersionsFor(
  project: Project,
  instance: InstanceRecord | undefined,
): Promise<readonly ProjectVersion[]> {
  if (project.type === 'modpack' || !instance) return findVersions(project);
  const gameVersions = [gameVersionOf(instance)];
  // Only mods are made for certain loaders.
  const loaders = project.type === 'mod' ? instanceLoaders(instance) : undefined;
  const filters: (Filter | undefined)[] = loaders
    ? [{ loaders, gameVersions }, { loaders }, undefined]
    : [{ gameVersions }, undefined];
  for (const filter of filters) {
    const versions = await findVersions(project, filter);
    if (versions.length > 0) return versions;
  }
  return [];
}

async function findVersions(project: Project, filter?: Filter): Promise<readonly ProjectVersion[]> {
  const result = await getVersions(project, filter);
  if (result.kind === 'error') throw new Error(result.message);
  return result.kind === 'ok' ? result.value : [];
}
