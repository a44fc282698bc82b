import type { ContentPlatform } from '../../bridge/records/content.ts';
import { CURSEFORGE_MARK_SVG, MODRINTH_MARK_SVG } from './icons/brand-marks.ts';

interface PlatformLook {
  name: string;
  mark: string;
  /** The format of the platform's descriptions and changelogs. */
  textFormat: 'markdown' | 'html';
}

/** Has the same keys as `api.content`, which holds the requests to each platform. */
export const PLATFORM_LOOKS: Readonly<Record<ContentPlatform, PlatformLook>> = {
  modrinth: { name: 'Modrinth', mark: MODRINTH_MARK_SVG, textFormat: 'markdown' },
  curseforge: { name: 'CurseForge', mark: CURSEFORGE_MARK_SVG, textFormat: 'html' },
};
