import { isContentPlatform } from '../../../bridge/content-platforms.ts';
import { mainFileOf } from '../../../bridge/main-file.ts';
import type { ContentPlatform } from '../../../bridge/records/content.ts';
import type { InstallResult } from '../../../bridge/records/installation.ts';
import type { InstanceRecord, ModpackInfo } from '../../../bridge/records/instances.ts';
import { errorMessage } from '../../base/errors.ts';
import { getContentPlatforms } from '../../content/platforms/content-platforms.ts';
import { getInstaller } from './installer.ts';
import { modpackFile } from './instance-folders.ts';

const NO_VERSION = 'failed to fetch modpack version metadata';

/** Goes on with an import that failed, from the copy of the pack that was kept for it. */
export function resumeImport(
  record: InstanceRecord,
  source: NonNullable<InstanceRecord['unfinishedImport']>,
): Promise<InstallResult> {
  const localId = `local:${record.id}`;
  return getInstaller().installModpack({
    instanceId: record.id,
    localFilePath: modpackFile(record),
    filename: '',
    projectName: record.name,
    projectId: localId,
    versionId: localId,
    source,
    iconUrl: record.icon,
    mode: 'update',
    force: true,
  });
}

/** A pack from a file can't be fetched again; its instance is repaired like any other. */
export function isFromPlatform(info: ModpackInfo | undefined): info is PlatformPack {
  return isContentPlatform(info?.source) && !info.projectId.startsWith('local:');
}

type PlatformPack = ModpackInfo & { source: ContentPlatform };

/** Installs the version of the pack that the instance has. */
export async function reinstallModpack(
  record: InstanceRecord,
  { source, projectId, versionId }: PlatformPack,
): Promise<InstallResult> {
  const client = getContentPlatforms()[source];
  const [version, project] = await Promise.all([
    client.findVersion(versionId).catch((error: unknown) => {
      throw new Error(`${NO_VERSION}: ${errorMessage(error)}`, { cause: error });
    }),
    client.getProject(projectId),
  ]);
  if (!version) throw new Error(NO_VERSION);
  const file = mainFileOf(version);
  if (!file?.url) throw new Error('modpack version has no downloadable file');
  return getInstaller().installModpack({
    instanceId: record.id,
    downloadUrl: file.url,
    filename: file.filename,
    projectName: project?.name ?? record.name,
    projectId,
    versionId,
    source,
    contentType: 'modpack',
    mode: 'update',
    force: true,
    versionDatePublished: version.datePublished,
  });
}
