import type { ContentSource, ContentType } from '../../../bridge/records/content.ts';
import { api } from '../../base/api.ts';

const MODRINTH_SITE = 'https://modrinth.com';
const CURSEFORGE_SITE = 'https://www.curseforge.com';

/** Where a project has its page in the web; null for a file that no platform knows. */
export function projectWebUrl(
  source: ContentSource,
  projectId: string,
  type: ContentType,
): string | null {
  if (!projectId || projectId.startsWith('local:')) return null;
  const id = encodeURIComponent(projectId);
  // Modrinth has no `/world/` addresses, but `/project/` works for projects of every type.
  if (source === 'modrinth') return `${MODRINTH_SITE}/${type === 'world' ? 'project' : type}/${id}`;
  return source === 'curseforge' ? `${CURSEFORGE_SITE}/projects/${id}` : null;
}

/** Opens the page without asking the user first: the program itself made the address. */
export async function openProjectPage(...project: Parameters<typeof projectWebUrl>): Promise<void> {
  const address = projectWebUrl(...project);
  if (!address) return;
  try {
    await api.system.openExternal(address);
  } catch (error) {
    console.error('Failed to open project link:', error);
  }
}
