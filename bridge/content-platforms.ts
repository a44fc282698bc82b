import { CONTENT_PLATFORMS, type ContentItem, type ContentPlatform } from './records/content.ts';

export function isContentPlatform(source: unknown): source is ContentPlatform {
  return CONTENT_PLATFORMS.some((platform) => platform === source);
}

export type PlatformItem = ContentItem & { source: ContentPlatform };

/** False for an item that was found on disk and that no platform knows. */
export function isPlatformItem(item: ContentItem): item is PlatformItem {
  return isContentPlatform(item.source);
}
