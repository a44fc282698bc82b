import type { DependencyResolution } from '../../../bridge/records/content-changes.ts';
import type { Project, ProjectVersion } from '../../../bridge/records/content.ts';
import { QuestionStore } from '../question-store.svelte.ts';

/** What an installation needs, and what speaks against it. */
export interface DependencyProposal extends Pick<
  DependencyResolution,
  'missingRequired' | 'incompatibleInstalled' | 'unresolvable'
> {
  targetProject: Pick<Project, 'name'>;
  targetVersion: ProjectVersion;
  /** Why the version isn't made for the instance. */
  mismatch?: string | undefined;
}

/** Asks which of the missing dependencies to install too. Null cancels the installation. */
export const dependencyProposalStore = new QuestionStore<
  DependencyProposal,
  DependencyProposal['missingRequired'] | null
>(null);
