/*
 * Compares a modpack's new version with the installed content and adds names, icons and version
 * numbers for display. The pack's files are matched twice: first with the items that came from the
 * pack, which gives the updated and removed ones, then with the player's own items, which takes
 * out additions he already has. Just the texts to show are requested after that, and nothing is
 * installed.
 */
import { isKeptAside } from '../../../bridge/kept-aside.ts';
import { mainFileOf } from '../../../bridge/main-file.ts';
import type {
  ContentItem,
  ModpackUpdate,
  ModpackUpdateDiff,
} from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { errorMessage } from '../../base/errors.ts';
import { findProjectsOn } from '../manager/other-platform.ts';
import { diffModpackFiles, type ModpackFileRef } from './modpack-diff.ts';
import { fetchModpackFiles } from './modpack-files.ts';
import { log, type UpdateTools } from './update-tools.ts';

/** What an update would change, with names to show. Empty lists if the new pack can't be read. */
export async function previewModpackDiff(
  instance: InstanceRecord,
  { latestVersion, source: platform }: ModpackUpdate,
  { platforms, content }: UpdateTools,
): Promise<ModpackUpdateDiff> {
  const client = platforms[platform];
  const installed = content
    .getManifest(instance.id)
    .content.filter((item) => !isKeptAside(instance, item));
  const address = mainFileOf(latestVersion)?.url;
  if (!address) return { added: [], updated: [], removed: [] };
  let files: ModpackFileRef[];
  try {
    files = await fetchModpackFiles(address, platform);
  } catch (error) {
    log.warn(`Failed to read the modpack ${address}:`, errorMessage(error));
    return { added: [], updated: [], removed: [] };
  }
  const isOfPack = ({ origin }: ContentItem) => origin === 'modpack';
  // `news` holds what is left of the diff, its `added` list, which the second comparison narrows
  // down.
  const { updated, removed, ...news } = diffModpackFiles(installed.filter(isOfPack), files);
  // A mod that the player has installed himself stays, so the pack's copy of it isn't added.
  const players = installed.filter((item) => !isOfPack(item));
  const projectOf = await findProjectsOn(platform, instance, players, platforms);
  // The player's items get the ids found for this platform, so that a mod from the other one can
  // match as well. Only `added` is taken: the `updated` and `removed` of this diff would concern
  // files that the pack must not touch.
  const { added } = diffModpackFiles(
    players.map((item) => ({ ...item, ...projectOf.get(item.filePath) })),
    news.added,
  );
  const changed = [...added, ...updated.map(({ file }) => file)];
  // If the projects can't be fetched, the preview merely loses icons and proper names: an added
  // file is then called by its filename, or 'Unknown file'.
  const [projects, versions] = await Promise.all([
    client.getProjects(added.flatMap(({ projectId }) => projectId ?? [])).catch(() => []),
    client.getVersionsByIds(changed.flatMap(({ versionId }) => versionId ?? [])),
  ]);
  const projectById = new Map(projects.map((project) => [project.id, project]));
  const labelOf = ({ versionId = '', filename }: ModpackFileRef): string | undefined =>
    versions.get(versionId)?.versionNumber ?? filename;
  return {
    added: added.map((file) => {
      const project = projectById.get(file.projectId ?? '');
      return {
        projectId: file.projectId ?? '',
        name: project?.name ?? file.filename ?? 'Unknown file',
        iconUrl: project?.iconUrl,
        newVersion: labelOf(file),
      };
    }),
    updated: updated.map(({ item, file }) => ({ ...describe(item), newVersion: labelOf(file) })),
    removed: removed.map(describe),
  };
}

function describe({ projectId, name, iconUrl, versionNumber: oldVersion }: ContentItem) {
  return { projectId, name, iconUrl, oldVersion };
}
