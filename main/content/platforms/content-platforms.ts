/*
 * Gathers the Modrinth and CurseForge clients into one record, keyed by platform name, when the
 * service's factory runs.
 */
import { service } from '../../base/service.ts';
import { getCurseforgeClient } from './curseforge-client.ts';
import { getModrinthClient } from './modrinth-client.ts';
import type { ContentPlatforms } from './platform-client.ts';

export const getContentPlatforms = service((): ContentPlatforms => ({
  modrinth: getModrinthClient(),
  curseforge: getCurseforgeClient(),
}));
