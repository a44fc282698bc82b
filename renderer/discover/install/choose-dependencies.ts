import type { MissingDependency } from '../../../bridge/records/content-changes.ts';
import type { Project, ProjectVersion } from '../../../bridge/records/content.ts';
import { uniqueBy } from '../../../bridge/unique-by.ts';
import { api } from '../../base/api.ts';
import {
  dependencyProposalStore,
  type DependencyProposal,
} from './dependency-proposal-store.svelte.ts';

/**
 * Returns what to install besides a version, or null if the user cancels. The user is only asked if
 * the version needs other content, conflicts with installed content, or doesn't fit the instance.
 */
export async function chooseDependencies(
  instanceId: string,
  version: ProjectVersion,
  project: Project,
  { mismatch }: Pick<DependencyProposal, 'mismatch'> = {},
): Promise<MissingDependency[] | null> {
  const found = await api.content.mods.resolveDependencies(instanceId, version, project);
  const { unresolvable } = found;
  const missingRequired = uniqueBy(found.missingRequired, (each) => each.project.id);
  const incompatibleInstalled = uniqueBy(
    found.incompatibleInstalled,
    (each) => each.installed.filePath,
  );
  const issues = [...missingRequired, ...incompatibleInstalled, ...unresolvable];
  if (issues.length === 0 && !mismatch) return [];
  return dependencyProposalStore.open({
    targetProject: project,
    targetVersion: version,
    mismatch,
    missingRequired,
    incompatibleInstalled,
    unresolvable,
  });
}
