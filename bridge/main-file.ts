import type { ProjectFile, ProjectVersion } from './records/content.ts';

/** The file to install: others of a version are additions to it. */
export function mainFileOf({ files }: Pick<ProjectVersion, 'files'>): ProjectFile | undefined {
  return files.find(({ primary }) => primary) ?? files[0];
}
