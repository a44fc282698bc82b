/*
 * Turns a mixed list of references into one `getProjects` call for each platform that is referred
 * to, with the calls running side by side. The answers go into one map, and the caller gets a
 * function that reads this map without asking again.
 */
import {
  CONTENT_PLATFORMS,
  type ContentSource,
  type Project,
} from '../../../bridge/records/content.ts';
import { createLogger } from '../../base/log.ts';
import type { ContentPlatforms, OnFailure } from './platform-client.ts';

const log = createLogger('Content');

export interface ProjectRef {
  source: ContentSource;
  projectId: string;
}

/** Fetches the projects together, not one by one. Those that can't be fetched are left out. */
export async function lookUpProjects(
  wanted: readonly ProjectRef[],
  platforms: ContentPlatforms,
  onFailure?: OnFailure,
): Promise<(ref: ProjectRef) => Project | undefined> {
  const lists = await Promise.all(
    CONTENT_PLATFORMS.map(async (platform): Promise<Project[]> => {
      const ofPlatform = wanted.filter(({ source }) => source === platform);
      const ids = [...new Set(ofPlatform.map(({ projectId }) => projectId))];
      if (ids.length === 0) return [];
      try {
        // The `await` matters: without it, a rejected promise would slip past this `catch`, and
        // one platform's failure would lose the other's projects too.
        return await platforms[platform].getProjects(ids);
      } catch (error) {
        log.warn(`Failed to fetch projects of ${platform}:`, error);
        onFailure?.(error);
        return [];
      }
    }),
  );
  // Answers come in any order, so projects are found by key. The source is part of it, as both
  // platforms could use the same id.
  const projects = new Map(
    lists.flat().map((project) => [keyOf(project.source, project.id), project]),
  );
  return ({ source, projectId }) => projects.get(keyOf(source, projectId));
}

function keyOf(source: ContentSource, id: string): string {
  return `${source}:${id}`;
}
