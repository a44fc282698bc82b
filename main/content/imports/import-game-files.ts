import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { Logger } from '../../base/log.ts';
import { markedWhile } from '../../core/broken-off-copy.ts';
import { getContentManager } from '../manager/content-manager.ts';
import { copyGameFolder, moveGameFolder, type KeepEntry } from './game-folder-copy.ts';
import type { ReportStep } from './import-source.ts';
import { getRunningImports } from './running-imports.ts';

/** The longest wait for a content platform. With many instances to import, the waits add up. */
export const PATIENCE_MS = 5000;

interface GameFiles {
  /**
   * The game folder of the other launcher; undefined if the instance has none. Look it up before the
   * version is fetched: if its drive goes away meanwhile, the import must fail.
   */
  source: string | undefined;
  keep: KeepEntry;
  move?: boolean;
  onStep: ReportStep;
}

/** Brings the game folder of another launcher into a new instance. */
export async function copyIntoInstance(
  { id, directory }: InstanceRecord,
  { source, keep, move = false, onStep }: GameFiles,
): Promise<void> {
  onStep({ phase: 'gamedata' });
  if (!source) return;
  await getRunningImports().copyInto(id, (signal) =>
    markedWhile(directory, () =>
      (move ? moveGameFolder : copyGameFolder)({
        source,
        target: directory,
        keep,
        onEntry: (detail) => onStep({ phase: 'gamedata', detail }),
        signal,
      }),
    ),
  );
}

/** Finds out what mods and packs were copied, but waits only `PATIENCE_MS` for the platforms. */
export async function identifyCopiedContent(
  { id }: InstanceRecord,
  { launcher, log }: { launcher: string; log: Logger },
): Promise<void> {
  try {
    await getContentManager().reconcileWithin(PATIENCE_MS, id);
  } catch (error) {
    log.warn(`Content reconcile after ${launcher} import failed for ${id}:`, error);
  }
}
