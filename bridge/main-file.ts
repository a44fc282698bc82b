import type { ProjectFile, ProjectVersion } from './records/content.ts';

/** The file to install. A version's other files are only additions. */
export function mainFileOf({ files }: Pick<ProjectVersion, 'files'>): ProjectFile | undefined {
  return files.find(({ primary }) => primary) ?? files[0];
}
