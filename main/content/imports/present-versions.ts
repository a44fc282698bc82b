import { isDeepStrictEqual } from 'node:util';
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { isSamePath } from '../../base/files/safe-paths.ts';
import { getInstances } from '../../core/registry.ts';
import { followVersionChain, readVersionJson } from '../../gamefiles/versions/version-folders.ts';

/** Whether an instance plays version `id` or one that extends it. The files of `id` may be lost. */
export async function isPlayed(id: string): Promise<boolean> {
  for (const { versionId } of getInstances().getInstances()) {
    if (isSamePath(versionId, id)) return true;
    for await (const { version } of followVersionChain(versionId, (each) =>
      readVersionJson(each),
    )) {
      if (version.inheritsFrom && isSamePath(version.inheritsFrom, id)) return true;
    }
  }
  return false;
}

/** Compares all but the times: a version without a time gets the time of its import. */
export function isSameVersion(present: VersionJson, wanted: VersionJson): boolean {
  const [a, b] = [present, wanted].map((version) =>
    JSON.parse(JSON.stringify({ ...version, time: '', releaseTime: '' })),
  );
  return isDeepStrictEqual(a, b);
}
