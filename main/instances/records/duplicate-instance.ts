import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { ContentManifest, ContentType } from '../../../bridge/records/content.ts';
import type {
  DuplicateGroup,
  DuplicateOptions,
  InstanceRecord,
} from '../../../bridge/records/instances.ts';
import { isInsidePath, toForwardSlashes } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';
import { copyGameData } from '../../content/imports/game-folder-copy.ts';
import { isPresent, itemPath } from '../../content/manager/content-folders.ts';
import {
  loadContentManifest,
  saveContentManifest,
} from '../../content/manager/content-manifest.ts';
import {
  MAP_FOLDERS,
  MOD_FOLDERS,
  OPTION_FILES,
  SERVER_FILES,
} from '../../content/player-files.ts';
import { withFilesLock } from '../../core/instance-lock.ts';
import { refuseMissingFolder } from '../../gamefiles/missing-folder.ts';
import { isInstallComplete } from './install-complete.ts';
import { instanceNotFound, refusal, type InstanceTools } from './instance-tools.ts';

const log = createLogger('Instances');

/** The folders and files of each group that the player can choose to copy. */
const DUPLICATE_GROUPS: Record<DuplicateGroup, readonly string[]> = {
  mods: MOD_FOLDERS,
  resourcepacks: ['resourcepacks', 'shaderpacks'],
  // Maps copied without their worlds would be shown for new worlds of the same name.
  worlds: ['saves', ...MAP_FOLDERS],
  screenshots: ['screenshots'],
  servers: SERVER_FILES,
  options: OPTION_FILES,
};

const GROUP_OF_CONTENT: Partial<Record<ContentType, DuplicateGroup>> = {
  mod: 'mods',
  datapack: 'mods',
  resourcepack: 'resourcepacks',
  shader: 'resourcepacks',
  world: 'worlds',
};

/** A new instance with the settings and the chosen files of another one. */
export async function duplicateInstance(
  sourceId: string,
  options: DuplicateOptions,
  tools: InstanceTools,
): Promise<InstanceRecord> {
  const { list, storage } = tools;
  const source = list.getUsable(sourceId);
  if (!source) throw instanceNotFound(sourceId);
  if (isDefaultInstance(source)) throw refusal('Cannot duplicate default instances');
  if (!isInstallComplete(source)) {
    throw refusal('Cannot duplicate an instance while it is installing');
  }
  // If the source's folder is missing, the copy would lack all the files that the player asked for.
  refuseMissingFolder(source);

  const id = list.allocateId(options.name);
  try {
    return await withFilesLock(source.id, () =>
      storage.addFilledInstance(id, {
        fill: (folder) => copyFiles(source, folder, options),
        register: (directory) => addCopy(source, { id, directory }, options, tools),
      }),
    );
  } finally {
    list.releaseId(id);
  }
}

async function copyFiles(
  source: InstanceRecord,
  folder: string,
  { include }: DuplicateOptions,
): Promise<void> {
  const entries = Object.entries(DUPLICATE_GROUPS).flatMap(([group, names]) =>
    include[group as DuplicateGroup] ? names : [],
  );
  for (const entry of entries) {
    const original = path.join(source.directory, entry);
    const destination = path.join(folder, entry);
    if (existsSync(original)) await copyGameData([{ source: original, destination }]);
  }
  if (include.mods) await copyPackFiles(source, folder);
}

/** Copies the modpack's files that lie outside the folders in `DUPLICATE_GROUPS`. */
async function copyPackFiles(source: InstanceRecord, folder: string): Promise<void> {
  const { content, modpackLink } = loadContentManifest(source.id);
  const overrides = modpackLink?.overrideFiles?.map(toForwardSlashes) ?? [];
  // The map folders don't count as a group that can be left out: the pack's settings in them are
  // copied even if the worlds aren't.
  const groups = Object.values(DUPLICATE_GROUPS)
    .flat()
    .filter((entry) => !MAP_FOLDERS.includes(entry));
  const isInGroup = (file: string): boolean =>
    groups.some((entry) => isInsidePath(file, path.join(source.directory, entry)));
  const copies = [...overrides, ...content.map(({ filePath }) => filePath)]
    .filter((filePath) => isPresent(source, { filePath }))
    .map((filePath) => ({
      source: itemPath(source, { filePath }),
      destination: path.join(folder, filePath),
    }))
    .filter((copy) => !isInGroup(copy.source));
  for (const parent of new Set(copies.map(({ destination }) => path.dirname(destination)))) {
    await mkdir(parent, { recursive: true });
  }
  await copyGameData(copies);
}

function addCopy(
  source: InstanceRecord,
  target: Pick<InstanceRecord, 'id' | 'directory'>,
  { name, include }: DuplicateOptions,
  { list, now }: InstanceTools,
): InstanceRecord {
  const manifest = keptManifest(loadContentManifest(source.id), include);
  if (manifest) saveContentManifest(target.id, manifest);

  // The settings may have changed while the files were copied.
  const { lastPlayed: _, modpackInfo, ...settings } = list.get(source.id) ?? source;
  const record = list.add({
    ...settings,
    ...target,
    name,
    createdAt: now().toISOString(),
    playTime: 0,
    sessionCount: 0,
    ...(include.mods && { modpackInfo }),
  });
  log.info(`Duplicated instance ${source.id} into ${target.id}`);
  return record;
}

/** Returns what the manifest says of the copied files; undefined if it says nothing. */
function keptManifest(
  { modpackLink, awayFromModpack, ...manifest }: ContentManifest,
  include: DuplicateOptions['include'],
): ContentManifest | undefined {
  const content = manifest.content.filter(({ contentType }) => {
    const group = GROUP_OF_CONTENT[contentType];
    return group !== undefined && include[group];
  });
  const link = include.mods ? modpackLink : undefined;
  if (content.length === 0 && !link) return undefined;
  return { ...manifest, content, ...(link && { modpackLink: link, awayFromModpack }) };
}
