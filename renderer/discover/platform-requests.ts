/*
 * Asks a content platform for projects, versions and changelogs, and turns each outcome into a
 * result that callers tell apart by `kind` instead of catching errors. The exported functions hand
 * their request to `load`, which sorts values, nulls and exceptions in one place.
 */
import { errorMessage } from '../../bridge/error-message.ts';
import { modFileLoaders } from '../../bridge/game-types.ts';
import type { ContentPlatform, Project, ProjectVersion } from '../../bridge/records/content.ts';
import { uniqueBy } from '../../bridge/unique-by.ts';
import { api } from '../base/api.ts';
import { isNotFoundError } from './content-items.ts';

export type ContentLoadResult<Value> =
  { kind: 'ok'; value: Value } | { kind: 'not-found' } | { kind: 'error'; message: string };

export function getProject(
  idOrSlug: string,
  source: ContentPlatform,
): Promise<ContentLoadResult<Project>> {
  return load('Failed to load project', async () => {
    const project = await api.content[source].getProject(idOrSlug);
    // Null passes through, so that `load` can report it as not found.
    return project && { ...project, source };
  });
}

/** A mod's versions that name no loader are returned as versions for Forge. */
export function getVersions(
  { id: projectId, source, type }: Pick<Project, 'id' | 'source' | 'type'>,
  filter?: { gameVersions?: string[]; loaders?: string[] },
): Promise<ContentLoadResult<ProjectVersion[]>> {
  // Data packs on Modrinth may also have versions that are mods: these are left out.
  const isMixed = type === 'datapack' && source === 'modrinth';
  // Replaces any loaders in the caller's filter but keeps its game versions.
  const wanted = isMixed ? { ...filter, loaders: ['datapack'] } : filter;
  return load('Failed to load versions', async () => {
    const versions = uniqueBy(
      await api.content[source].getVersions(projectId, wanted),
      ({ id }) => id,
    );
    if (type !== 'mod') return versions;
    return versions.map((version) => ({ ...version, loaders: modFileLoaders(version.loaders) }));
  });
}

/** Markdown from Modrinth, HTML from CurseForge; empty when the version has none. */
export function getChangelog(
  source: ContentPlatform,
  projectId: string,
  versionId: string,
): Promise<ContentLoadResult<string>> {
  return load('Failed to load changelog', async () => {
    const text =
      source === 'modrinth'
        ? await api.content.modrinth.getChangelog(versionId)
        : await api.content.curseforge.getChangelog(projectId, versionId);
    // A null would become "not-found" in `load`; an empty text counts as a success.
    return text ?? '';
  });
}

async function load<Value>(
  unknownFailure: string,
  request: () => Promise<Value | null>,
): Promise<ContentLoadResult<Value>> {
  try {
    const value = await request();
    // Only null means not found: an empty list of versions is still "ok".
    return value === null ? { kind: 'not-found' } : { kind: 'ok', value };
  } catch (error) {
    // An error without a message gets the caller's fallback text. Platforms may also report a
    // missing project by an error, which is recognized by its message.
    const message = errorMessage(error) || unknownFailure;
    return isNotFoundError(message) ? { kind: 'not-found' } : { kind: 'error', message };
  }
}
