import type { ContentPlatform } from '../../bridge/records/content.ts';
import { CURSEFORGE_MARK_SVG, MODRINTH_MARK_SVG } from './icons/brand-marks.ts';

interface PlatformLook {
  name: string;
  mark: string;
  /** Of its descriptions and changelogs. */
  textFormat: 'markdown' | 'html';
}

/** `api.content` has the requests to each platform under the same key. */
export const PLATFORM_LOOKS: Readonly<Record<ContentPlatform, PlatformLook>> = {
  modrinth: { name: 'Modrinth', mark: MODRINTH_MARK_SVG, textFormat: 'markdown' },
  curseforge: { name: 'CurseForge', mark: CURSEFORGE_MARK_SVG, textFormat: 'html' },
};
