import type { RemoteFile } from '../../../bridge/records/version-json.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { runtimeFileTask } from '../downloads/task-kinds.ts';
import type { DownloadTask } from '../downloads/task.ts';

/** A runtime's files as their publisher lists them. */
export interface RuntimeFileManifest {
  /** By relative path. */
  files: Record<
    string,
    {
      type: 'file' | 'directory' | 'link';
      downloads?: { raw: RemoteFile };
      executable?: boolean;
    }
  >;
}

export interface ListedFile {
  path: string;
  raw: RemoteFile;
  executable: boolean;
}

/** Returns only the files: their folders are made along with them, and links are left out. */
export function listedFiles({ files }: RuntimeFileManifest): ListedFile[] {
  return Object.entries(files).flatMap(([path, { type, downloads, executable = false }]) =>
    type === 'file' && downloads ? [{ path, raw: downloads.raw, executable }] : [],
  );
}

export function buildJavaRuntimeTasks(
  manifest: RuntimeFileManifest,
  folder: string,
): DownloadTask[] {
  return listedFiles(manifest).map(({ path, raw, executable }) =>
    runtimeFileTask(raw, safeJoinInside(folder, path), { executable }),
  );
}
