import { copyFile, mkdir } from 'node:fs/promises';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { createLogger } from '../../base/log.ts';
import { keptOptifineInstaller, optifineVersionId } from '../../gamefiles/versions/optifine.ts';
import { followInstall } from './background-install.ts';
import { getInstaller, type OptifineInstaller } from './installer.ts';
import { newRecord, type InstanceTools } from './instance-tools.ts';

const log = createLogger('Instances');

/** The launcher keeps a copy of the installer, so the player may delete his file. */
export interface OptifineInstanceRequest extends OptifineInstaller {
  name: string;
  icon?: string | undefined;
}

/** Returns as soon as the instance exists; its installation goes on. */
export async function createOptifineInstance(
  { info, installerJarPath, name, icon }: OptifineInstanceRequest,
  { list, storage, now }: InstanceTools,
): Promise<InstanceRecord> {
  // The player may delete his file while the installation waits in the queue.
  const kept = keptOptifineInstaller(info);
  await mkdir(path.dirname(kept), { recursive: true });
  await replaceFile(kept, (temporary) => copyFile(installerJarPath, temporary));

  const id = list.allocateId(name);
  try {
    const directory = storage.getInstanceDirectory(id);
    const record = list.add({
      ...newRecord({ id, name, type: 'custom', installComplete: false, icon, directory }, now()),
      versionId: optifineVersionId(info),
      gameType: 'optifine',
      minecraftVersion: info.mcVersion,
      loaderVersion: info.edition,
    });
    log.info(`Starting OptiFine install for instance ${id}...`);
    const target = { instanceId: id };
    const install = getInstaller().installOptifine(target, { info, installerJarPath: kept });
    void followInstall('OptiFine install', record, install);
    return record;
  } finally {
    list.releaseId(id);
  }
}
