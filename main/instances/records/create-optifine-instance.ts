import { copyFile, mkdir } from 'node:fs/promises';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { haveSameBytes } from '../../base/files/hash.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { entryExists } from '../../base/files/status.ts';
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
  { name, icon, ...picked }: OptifineInstanceRequest,
  { list, storage, now }: InstanceTools,
): Promise<InstanceRecord> {
  const kept = await keepInstaller(picked);
  const { info } = kept;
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
    const install = getInstaller().installOptifine(target, kept);
    void followInstall('OptiFine install', record, install);
    return record;
  } finally {
    list.releaseId(id);
  }
}

/**
 * Copies the installer. A fake names the same edition as the genuine one, so whichever comes second
 * gets a number, and with it a version of its own.
 */
async function keepInstaller({
  info,
  installerJarPath,
}: OptifineInstaller): Promise<OptifineInstaller> {
  for (let copy = 1; ; copy++) {
    const edition = copy === 1 ? info.edition : `${info.edition}-${copy}`;
    const numbered = { ...info, edition };
    const place = keptOptifineInstaller(numbered);
    const kept = { info: numbered, installerJarPath: place };
    if (await haveSameBytes(place, installerJarPath)) return kept;
    if (await entryExists(place)) continue;
    await mkdir(path.dirname(place), { recursive: true });
    await replaceFile(place, (temporary) => copyFile(installerJarPath, temporary));
    return kept;
  }
}
