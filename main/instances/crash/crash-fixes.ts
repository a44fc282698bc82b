/*
 * Carries out the fix that was picked for a crashed instance and reports the outcome as a value.
 * `applyCrashFix` looks the fix up in a table, finds the instance and runs the fix; errors thrown
 * on the way become a reason the caller can show. The fix for fml.toml edits the file in place and
 * leaves it untouched if nothing has to change.
 */
import { copyFileSync, existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { CrashFixId, CrashFixResult } from '../../../bridge/records/crash.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { writeTextAtomic } from '../../base/files/atomic.ts';
import { backupPath } from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';
import { configDir } from '../records/instance-folders.ts';
import { rewriteFmlToml } from './fml-toml.ts';

const log = createLogger('Game/Analysis');

export interface CrashFixTools {
  getInstance(id: string): InstanceRecord | null;
  enableDedicatedGpu(instance: InstanceRecord): CrashFixResult | Promise<CrashFixResult>;
}

/**
 * The `Record` type demands an entry for each `CrashFixId`, so a new id without a fix does not
 * compile.
 */
const CRASH_FIXES: Record<
  CrashFixId,
  (instance: InstanceRecord, tools: CrashFixTools) => CrashFixResult | Promise<CrashFixResult>
> = {
  disable_early_window: disableEarlyWindow,
  use_dedicated_gpu: (instance, tools) => tools.enableDedicatedGpu(instance),
};

/** Applies a fix that the crash analysis has offered. Applying it twice is harmless. */
export async function applyCrashFix(
  instanceId: string,
  fixId: CrashFixId,
  tools: CrashFixTools,
): Promise<CrashFixResult> {
  // Without this check "toString" would count as a fix: every object has it.
  if (!Object.hasOwn(CRASH_FIXES, fixId)) {
    log.warn(`Rejected unknown crash fix "${fixId}"`);
    return { ok: false, reason: 'unknown-fix' };
  }
  const instance = tools.getInstance(instanceId);
  if (!instance) return { ok: false, reason: 'instance-not-found' };
  try {
    // The `await` has to stand inside the `try`: a returned promise that rejects later would slip
    // past the `catch`.
    const result = await CRASH_FIXES[fixId](instance, tools);
    if (result.ok) {
      log.info(`Applied crash fix "${fixId}" to ${instance.name} (changed: ${result.changed})`);
    }
    return result;
  } catch (error) {
    log.error(`Crash fix "${fixId}" failed for ${instance.name}:`, error);
    return { ok: false, reason: 'write-failed' };
  }
}

function disableEarlyWindow(instance: InstanceRecord): CrashFixResult {
  const file = path.join(configDir(instance), 'fml.toml');
  if (!existsSync(file)) {
    // An empty text yields just the needed setting. There is no earlier file, so no copy is made.
    writeTextAtomic(file, rewriteFmlToml('').text);
    return { ok: true, changed: true };
  }
  let old: string;
  try {
    // Caught here and not by the caller, which would report the failed reading as a failed
    // writing.
    old = readFileSync(file, 'utf8');
  } catch (error) {
    log.warn(`Failed to read ${file}:`, error);
    return { ok: false, reason: 'read-failed' };
  }
  const { text, changedKeys } = rewriteFmlToml(old);
  // Returns before any writing, so a second run does not replace the kept copy with the text
  // already fixed.
  if (changedKeys.length === 0) return { ok: true, changed: false };
  // The copy is made in the hook before the replacement, while the file still has its old text. An
  // error in writing is left to `applyCrashFix`, which answers "write-failed".
  writeTextAtomic(file, text, { beforeReplace: () => keepCopy(file) });
  log.info(`Rewrote ${changedKeys.join(', ')} in ${file}`);
  return { ok: true, changed: true };
}

function keepCopy(file: string): void {
  try {
    copyFileSync(file, backupPath(file));
  } catch (error) {
    // A missing copy is only logged: throwing here would stop the fix itself.
    log.debug(`No copy of ${file} could be kept:`, error);
  }
}
