/*
 * Turns an MMC instance, from the other launcher's folder or an unpacked export, into one of this
 * launcher. The component list is analysed first, and a refusal ends the import before anything is
 * fetched. Then follow the version entry, the new instance, its game files and the recognition of
 * its content. An error before `createInstance` leaves no new instance, while a failed copy is
 * thrown when the instance already exists.
 */
import { createLogger } from '../../base/log.ts';
import { getInstances } from '../../core/registry.ts';
import { keepForMmcImport } from './game-folder-copy.ts';
import { copyIntoInstance, identifyCopiedContent } from './import-game-files.ts';
import type { ReportStep } from './import-source.ts';
import { buildImportVersionEntry } from './import-version.ts';
import { findMmcGameDir, type MmcInstance } from './mmc-folder.ts';
import { analyzeMmcComponents, importRefusalMessage } from './mmc-pack.ts';
import { reconstructMmcVersion } from './mmc-reconstruction.ts';
import type { MmcLauncherFolders } from './mmc-patches.ts';

const log = createLogger('Instance/Import/MMC');

export interface MmcImport extends MmcInstance {
  /** The instance's folder: in the other launcher, or unpacked from an export. */
  instanceDir: string;
  name: string;
  icon?: string | undefined;
  /** The other launcher's shared folders. Absent for an export. */
  launcher?: MmcLauncherFolders;
  onStep?: ReportStep;
}

/** Imports an instance of MultiMC or Prism Launcher; returns the id of the new one. */
export async function importMmcInstance(wanted: MmcImport): Promise<string> {
  const { instanceDir, pack, settings, name, icon, onStep = () => {} } = wanted;
  const analysis = analyzeMmcComponents(pack);
  const { reason, mcVersion, needsReconstruction } = analysis;
  if (reason) throw new Error(importRefusalMessage(reason));

  const source = findMmcGameDir(instanceDir);
  onStep({ phase: 'version' });
  // `wanted.launcher` is absent for an export. Spreading undefined adds no properties, so the
  // reconstruction then gets no shared folders.
  const versionEntry = needsReconstruction
    ? await reconstructMmcVersion({ instanceDir, pack, mcVersion, ...wanted.launcher })
    : await buildImportVersionEntry(analysis);
  const { jvmArgs, memoryMax, modLoaders } = settings;
  const request = { name, versionEntry, icon, jvmArgs, memoryMax, modLoaders };
  const instance = await getInstances().createInstance(request);
  await copyIntoInstance(instance, { source, keep: keepForMmcImport, onStep });
  onStep({ phase: 'finalizing' });
  // A failure to recognise the content is only logged in there, so the import still succeeds and
  // returns the id.
  await identifyCopiedContent(instance, { launcher: 'MMC', log });
  const kind = needsReconstruction ? 'reconstructed MMC' : 'MMC';
  log.info(`Imported ${kind} instance as instance ${instance.id}`);
  return instance.id;
}
