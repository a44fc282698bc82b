import { mkdir, readdir } from 'node:fs/promises';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import type { Clock } from '../../base/clock.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { LIBRARIES_DIR } from '../../core/paths.ts';
import { extractNatives } from '../../gamefiles/libraries/extract-natives.ts';
import { platformForArch } from '../../gamefiles/libraries/platform.ts';
import { resolveNatives } from '../../gamefiles/libraries/resolve-libraries.ts';
import { binDir } from '../records/instance-folders.ts';

const PREFIX = 'natives-';
/** How many folders of earlier runs are kept. Most are deleted anyway when their game ends. */
const KEPT_FOLDERS = 2;
const TIMEOUT_MS = 60_000;

/** Unpacks the native libraries into a folder for one run of the game, and returns its path. */
export async function extractNativesForLaunch(
  instance: InstanceRecord,
  { libraries, gameArch }: ResolvedVersion,
  clock: Clock,
): Promise<string> {
  const folder = path.join(binDir(instance), `${PREFIX}${clock.now()}`);
  await pruneOldNatives(binDir(instance));
  await mkdir(folder, { recursive: true });
  const natives = resolveNatives(libraries, platformForArch(gameArch));
  if (natives.length === 0) return folder;

  const late = Promise.withResolvers<never>();
  const cancelTimer = clock.after(TIMEOUT_MS, () =>
    late.reject(new Error('Native extraction timed out after 60 seconds')),
  );
  try {
    await Promise.race([extractNatives(natives, LIBRARIES_DIR, folder), late.promise]);
  } finally {
    cancelTimer();
  }
  return folder;
}

async function pruneOldNatives(folder: string): Promise<void> {
  // Errors are ignored: an old folder that stays only takes space.
  const names = await readdir(folder).catch(() => []);
  const old = names.filter((name) => name.startsWith(PREFIX)).sort();
  await Promise.all(
    old
      .slice(0, -KEPT_FOLDERS)
      .map((name) => removeAll(path.join(folder, name)).catch(() => undefined)),
  );
}
