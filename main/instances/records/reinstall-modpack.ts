import { isContentPlatform } from '../../../bridge/content-platforms.ts';
import { mainFileOf } from '../../../bridge/main-file.ts';
import type { ContentPlatform } from '../../../bridge/records/content.ts';
import type { InstallResult } from '../../../bridge/records/installation.ts';
import type { InstanceRecord, ModpackInfo } from '../../../bridge/records/instances.ts';
import { within } from '../../base/clock.ts';
import { getContentPlatforms } from '../../content/platforms/content-platforms.ts';
import { getCurseforgeApiKey } from '../../core/curseforge-key.ts';
import { getInstaller } from './installer.ts';
import { modpackFile } from './instance-folders.ts';

/** How long to wait for a platform's answer. Short, since the player can't cancel this wait. */
const PATIENCE_MS = 5000;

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

/** Whether the platform no longer has this version of a pack. False if it doesn't answer. */
export async function isPackGone({ source, versionId }: PlatformPack): Promise<boolean> {
  // Without an API key, `findVersion` finds nothing, even if the pack is still there.
  if (source === 'curseforge' && !getCurseforgeApiKey()) return false;
  const platform = getContentPlatforms()[source];
  const asking = platform.findVersion(versionId).then(
    (version) => !version || !mainFileOf(version)?.url,
    () => false,
  );
  return (await within(PATIENCE_MS, asking)) ?? false;
}

export function reinstallModpack(
  record: InstanceRecord,
  { source, projectId, versionId }: PlatformPack,
): Promise<InstallResult> {
  return getInstaller().installModpack({
    instanceId: record.id,
    filename: '',
    projectName: record.name,
    projectId,
    versionId,
    source,
    contentType: 'modpack',
    mode: 'update',
    force: true,
  });
}
