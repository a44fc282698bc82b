import type { Project, ProjectVersion } from '../../../bridge/records/content.ts';
import { contentStore } from '../content-store.svelte.ts';

interface Target {
  gameVersion?: string | undefined;
  loaders?: readonly string[] | undefined;
}

/**
 * The versions of a project that were made for an instance. Authors name too few game versions at
 * times, so without any such version all of them come.
 */
export async function findVersionsFor(
  project: Project,
  { gameVersion, loaders = [] }: Target,
): Promise<readonly ProjectVersion[]> {
  if (project.type === 'modpack' || !gameVersion) return findVersions(project);
  // Other content isn't made for a loader.
  const filter = project.type === 'mod' && loaders.length > 0 ? { loaders: [...loaders] } : {};
  const fitting = await findVersions(project, { ...filter, gameVersions: [gameVersion] });
  return fitting.length > 0 ? fitting : findVersions(project, filter);
}

async function findVersions(
  { id, source }: Project,
  filter?: { gameVersions?: string[]; loaders?: string[] },
): Promise<readonly ProjectVersion[]> {
  if (source !== 'modrinth' && source !== 'curseforge') return [];
  const result = await contentStore.getVersions(id, source, filter);
  if (result.kind === 'error') throw new Error(result.message);
  return result.kind === 'ok' ? result.value : [];
}
