/*
 * Turns a CurseForge manifest into the common modpack shape. Opening reads only the manifest; the
 * platform is asked once collectFiles runs. That step fetches the versions first, since they
 * correct the project ids, then the projects, and finally sorts the manifest's entries into found
 * and lost files.
 */
import type { Project, ProjectFile, ProjectVersion } from '../../../bridge/records/content.ts';
import { assertSafeArchivePath, toForwardSlashes } from '../../base/files/safe-paths.ts';
import {
  contentFolderForFile,
  contentTypeFromPath,
} from '../../content/manager/content-folders.ts';
import {
  curseforgePrimaryLoader,
  readCurseforgeManifest,
  type CurseforgeManifestFile,
} from '../../content/packs/curseforge-manifest.ts';
import { lookUpProjects, type ProjectRef } from '../../content/platforms/project-lookup.ts';
import { phaseProgress } from '../install/phase-progress.ts';
import {
  gameTypeOfLoader,
  platformFailure,
  type CollectedFiles,
  type CollectTools,
  type LostFile,
  type Modpack,
  type PackFile,
} from './modpack.ts';

/** A modpack in CurseForge's format, which names files by numbers only. */
export async function openCurseforgePack(file: string): Promise<Modpack> {
  const manifest = await readCurseforgeManifest(file);
  const { name = '', version = '', author = '', image, minecraft, files } = manifest;
  const loader = curseforgePrimaryLoader(manifest);
  // An empty folder name counts as missing, hence ||. The name comes out of the pack, so it is
  // checked before it serves as a path.
  const overrides = manifest.overrides || 'overrides';
  assertSafeArchivePath(overrides);
  return {
    name,
    summary: '',
    author,
    versionNumber: version,
    icon: image,
    minecraftVersion: minecraft.version,
    gameType: gameTypeOfLoader(loader),
    loaderVersion: loader?.version,
    memoryMax: minecraft.recommendedRam,
    overrideFolders: [overrides],
    collectFiles: (tools) => collectFiles(files, tools),
  };
}

async function collectFiles(
  entries: CurseforgeManifestFile[],
  { platforms, onProgress }: CollectTools,
): Promise<CollectedFiles> {
  const filesTotal = entries.length;
  const text = `Resolving mod files (0/${filesTotal})`;
  onProgress(phaseProgress('collecting_files', text, { filesTotal }));
  const fileIds = new Set(entries.map(({ fileID }) => String(fileID)));
  // Entries that share a file id cause one lookup. A failure ends the collecting, because without
  // versions every entry would count as lost.
  const versions = await platforms.curseforge.getVersionsByIds([...fileIds], (error) => {
    throw platformFailure(error);
  });
  // The pack may name the wrong project for a file, so what CurseForge says comes first.
  const refOf = ({ fileID, projectID }: CurseforgeManifestFile): ProjectRef => ({
    source: 'curseforge',
    projectId: versions.get(String(fileID))?.projectId ?? String(projectID),
  });
  // Only ZIP archives need their project: its type tells which folder they belong in.
  const hasArchives = [...versions.values()].some(({ files: [file] }) =>
    file?.filename.toLowerCase().endsWith('.zip'),
  );
  const projectOf = await lookUpProjects(entries.map(refOf), platforms, (error) => {
    // Without archives a missing project costs only its details, so the lookup may fail.
    if (hasArchives) throw platformFailure(error);
  });

  const files: PackFile[] = [];
  const lost: LostFile[] = [];
  for (const entry of entries) {
    const ref = refOf(entry);
    const project = projectOf(ref);
    const versionId = String(entry.fileID);
    const version = versions.get(versionId);
    const file = version?.files[0];
    // Only an explicit false turns a file off; an entry that leaves out "required" is enabled.
    const enabled = entry.required !== false;
    // An entry whose version is unknown or has no file is lost. It is still returned with a name,
    // if need be "project 42", so that it can be reported.
    if (version && file) files.push({ ...toPackFile(version, file, project), enabled });
    else {
      const name = project?.name ?? `project ${entry.projectID}`;
      lost.push({ source: 'curseforge', projectId: ref.projectId, versionId, name, enabled });
    }
  }
  return { files, lost };
}

function toPackFile(
  version: ProjectVersion,
  { filename, url, hashes, size }: ProjectFile,
  project: Project | undefined,
): Omit<PackFile, 'enabled'> {
  // The content type is derived from this finished path, so the folder chosen here decides it as
  // well.
  const path = toForwardSlashes(`${contentFolderForFile(project?.type, filename)}/${filename}`);
  return {
    path,
    contentType: contentTypeFromPath(path),
    urls: url ? [url] : [],
    hashes,
    size,
    source: 'curseforge',
    projectId: project?.id ?? version.projectId,
    versionId: version.id,
    version,
    project,
  };
}
