import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { within } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { loadContentManifest } from '../../content/manager/content-manifest.ts';
import { getContentPlatforms } from '../../content/platforms/content-platforms.ts';
import { getCurseforgeApiKey } from '../../core/curseforge-key.ts';
import { findSources } from './find-sources.ts';
import { labelOf, log } from './modpack.ts';
import { openTarnpack } from './tarnpack.ts';

/** How long the player waits for the list of withheld files after the pack is written. */
const PATIENCE_MS = 10_000;

/**
 * The names of the mods that an importer of the pack must fetch from CurseForge's pages himself.
 * Empty when they are unknown.
 */
export async function withheldFilesOf(pack: string, instance: InstanceRecord): Promise<string[]> {
  // Without an API key, all of CurseForge's files would seem to be withheld.
  if (!getCurseforgeApiKey()) return [];
  const names = findWithheld(pack, instance).catch((error: unknown) => {
    log.warn(`What others can't download of ${pack} is unknown:`, errorMessage(error));
    return [];
  });
  return (await within(PATIENCE_MS, names)) ?? [];
}

/** Returns the names of the enabled files for which an import would find no download address. */
async function findWithheld(file: string, { id }: InstanceRecord): Promise<string[]> {
  const platforms = getContentPlatforms();
  const pack = await openTarnpack(file);
  const { files } = await pack.collectFiles({ platforms, isUpdate: false, onProgress() {} });
  const needed = files.filter(({ enabled }) => enabled);
  const sought = await findSources(needed, platforms, { asksModrinth: true });
  const nameByPath = new Map(
    loadContentManifest(id).content.map(({ filePath, name }) => [filePath, name]),
  );
  return sought
    .filter(({ urls, failure }) => urls.length === 0 && !failure)
    .map((each) => nameByPath.get(each.path) ?? labelOf(each));
}
