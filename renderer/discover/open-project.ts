import type { Project } from '../../bridge/records/content.ts';
import { navigateToDetail } from '../base/routing/navigation-store.svelte.ts';

/** `instanceId`: the instance that the project's page installs to. */
export function openProject(
  { type, id, source }: Pick<Project, 'type' | 'id' | 'source'>,
  instanceId?: string,
): void {
  navigateToDetail(type, id, source, instanceId);
}
