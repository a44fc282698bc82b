/*
 * Turns a pack file that the player picked into an installation request and starts it. The path is
 * checked and the pack previewed before an instance id is allocated, so a file that can't be
 * imported uses up no id. The installation itself then runs on in the background.
 */
import path from 'node:path';
import type { ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import type { PackFileFormat, PackFileImportRequest } from '../../../bridge/records/pack-files.ts';
import { isReservedWindowsName } from '../../base/files/names.ts';
import { previewPackFile } from '../../content/packs/pack-preview.ts';
import { assertPickedFile } from '../files/picked-file.ts';
import { getInstallationManager } from '../install/installation-manager.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { log } from './modpack.ts';

/**
 * Leaves out 'mmc', which importPackFile refuses before it looks up a source here.
 */
const SOURCES: Record<Exclude<PackFileFormat, 'mmc'>, ModpackInstallRequest['source']> = {
  tarnpack: 'tarnpack',
  mrpack: 'modrinth',
  curseforge: 'curseforge',
};

/** Begins to install an instance from a pack's file, and returns before it is installed. */
export async function importPackFile(
  wanted: PackFileImportRequest,
): Promise<{ instanceId: string }> {
  // A missing request counts as an empty one, so it fails in the path check below and not while
  // being taken apart.
  const { filePath, instanceName, iconBase64 } = wanted ?? {};
  assertPickedFile(filePath, 'Invalid import options', { code: 'FILE_MISSING' });
  // Fails if the pack is damaged.
  const preview = await previewPackFile(filePath);
  if (!preview || preview.format === 'mmc') {
    log.warn('Modpack import rejected an unrecognized file:', filePath);
    throw new Error('This file is not a recognized modpack');
  }
  const filename = storedNameOf(filePath);
  // A name of spaces alone is trimmed to nothing and falls back to the file's name.
  const projectName = instanceName?.trim() || filename;
  const instanceId = getInstanceManager().allocateInstanceId(projectName);
  const localId = `local:${instanceId}`;
  const request: ModpackInstallRequest = {
    instanceId,
    localFilePath: filePath,
    filename,
    projectName,
    projectId: localId,
    versionId: localId,
    source: SOURCES[preview.format],
    contentType: 'modpack',
    iconUrl: iconBase64,
  };
  // Not awaited, so a later failure can't reach the caller. Without the catch it would be an
  // unhandled rejection.
  getInstallationManager()
    .installModpack(request)
    .catch((error: unknown) => log.error('Imported modpack install crashed:', error));
  return { instanceId };
}

/** Keeps the letters of all languages. */
function storedNameOf(file: string): string {
  // For example, "My:Pack?.zip" becomes "My_Pack_.zip".
  const name = path.basename(file).replace(/[^\p{L}\p{M}\p{N}_.\-+ ()]/gu, '_');
  return isReservedWindowsName(name) ? `_${name}` : name;
}
