/*
 * Maps each platform's id to the name users read.
 */
import type { ContentPlatform } from '../../bridge/records/content.ts';

export const SOURCE_NAMES: Readonly<Record<ContentPlatform, string>> = {
  modrinth: 'Modrinth',
  curseforge: 'CurseForge',
};
