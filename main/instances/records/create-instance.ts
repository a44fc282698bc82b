import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import { hasVersionSource, isInstallerLoader } from '../../../bridge/game-types.ts';
import type {
  ChangeVersionRequest,
  CreateInstanceRequest,
  InstanceRecord,
} from '../../../bridge/records/instances.ts';
import { createLogger } from '../../base/log.ts';
import { saveUpdateCheckCache } from '../../content/updates/update-cache.ts';
import { refuseMissingFolder } from '../../gamefiles/missing-folder.ts';
import { unmarkVersionManaged } from '../../gamefiles/versions/version-folders.ts';
import { followInstall } from './background-install.ts';
import { assertNotInstalling, assertNotPlaying } from './busy.ts';
import { chooseVersion } from './chosen-version.ts';
import { instanceNotFound, newRecord, refusal, type InstanceTools } from './instance-tools.ts';

const log = createLogger('Instances');

/** Returns as soon as the instance exists; its installation goes on. */
export async function createInstance(
  wanted: CreateInstanceRequest,
  tools: InstanceTools,
): Promise<InstanceRecord> {
  const { list, storage, now } = tools;
  const { name, icon, memoryMax, jvmArgs, modLoaders, resolution } = wanted;
  const id = list.allocateId(name);
  try {
    const version = await chooseVersion(wanted.versionEntry, {}, tools);
    const directory = storage.getInstanceDirectory(id);
    const record = list.add({
      ...newRecord({ id, name, type: 'custom', installComplete: false, icon, directory }, now()),
      ...version.fields,
      memoryMax,
      jvmArgs,
      modLoaders,
      resolution,
    });
    const kind = version.isInstallerBased ? 'installer-based install' : 'version installation';
    log.info(`Starting ${kind} for instance ${id}...`);
    const label = version.isInstallerBased ? 'Installer-based install' : 'Version installation';
    void followInstall(label, record, version.install({ instanceId: id }));
    return record;
  } finally {
    list.releaseId(id);
  }
}

/** Content and settings stay; the new version is installed in the background. */
export async function changeInstanceVersion(
  id: string,
  { versionEntry }: ChangeVersionRequest,
  tools: InstanceTools,
): Promise<InstanceRecord> {
  const version = await chooseVersion(versionEntry, assertVersionCanChange(id, tools), tools);
  const old = assertVersionCanChange(id, tools);
  const { gameType, minecraftVersion, javaComponent } = version.fields;
  const hasSameLoader = gameType === old.gameType;
  const hasSameGame = hasSameLoader && minecraftVersion === old.minecraftVersion;
  const record = tools.list.replace({
    ...old,
    ...version.fields,
    // Another game version or loader starts with its defaults, not with what was chosen for the
    // old one.
    javaComponent: hasSameGame ? old.javaComponent : javaComponent,
    modLoaders: hasSameLoader ? old.modLoaders : undefined,
    // False until the new version is there, also when its installation fails.
    installComplete: false,
  });
  // The mod updates that were found are for the old game or loader.
  saveUpdateCheckCache(id, { mods: null });
  if (!isListed(old)) unmarkVersionManaged(old.versionId);
  const kind = version.isInstallerBased
    ? 'installer-based version change'
    : 'version change install';
  log.info(`Starting ${kind} for instance ${id}...`);
  void followInstall('Version change', record, version.install({ instanceId: id, force: true }));
  return record;
}

/** Whether a version list has the instance's version. Other versions appear as custom clients. */
function isListed({ gameType, loaderVersion }: InstanceRecord): boolean {
  // A Forge client from another launcher has no loader version, and no list offers it.
  return isInstallerLoader(gameType) ? loaderVersion !== undefined : hasVersionSource(gameType);
}

function assertVersionCanChange(id: string, { list }: InstanceTools): InstanceRecord {
  const record = list.getUsable(id);
  if (!record) throw instanceNotFound(id);
  if (isDefaultInstance(record)) throw refusal('Cannot modify default instances');
  if (record.modpackInfo) throw refusal('Cannot change version on modpack-linked instances');
  refuseMissingFolder(record);
  // The running job would install the old version, and then call the instance complete.
  assertNotInstalling(id);
  assertNotPlaying(id);
  return record;
}
