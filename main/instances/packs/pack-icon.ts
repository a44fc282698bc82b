import type { ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import { fetchIconBytes } from '../../content/icons/icon-bytes.ts';
import { sniffImageMimeType, toDataUrl } from '../../content/icons/image-format.ts';
import type { ContentPlatforms } from '../../content/platforms/platform-client.ts';
import type { Modpack } from './modpack.ts';

/** The icon that was asked for, else that of the pack or of its project. */
export async function findPackIcon(
  { iconUrl, localFilePath, source, projectId }: ModpackInstallRequest,
  { icon }: Modpack,
  platforms: ContentPlatforms,
): Promise<string | undefined> {
  if (iconUrl || icon || localFilePath || source === 'tarnpack') return iconUrl || icon;
  const project = await platforms[source].getProject(projectId);
  return project?.iconUrl;
}

/** Returns an icon from the web as a data URL, so that it still shows when its address is gone. */
export async function keepableIcon(icon: string | undefined): Promise<string | undefined> {
  if (!icon || !/^https?:/i.test(icon)) return icon;
  const picture = await fetchIconBytes(icon);
  if (!picture) return undefined;
  const bytes = Buffer.from(picture.bytes);
  // The MIME type from the web server isn't trusted: an SVG could keep every window busy for ever.
  const type = sniffImageMimeType(bytes);
  return type.startsWith('image/') ? toDataUrl(type, bytes) : undefined;
}
