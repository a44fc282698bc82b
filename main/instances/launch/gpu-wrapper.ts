/*
 * Puts a wrapper in the place of a runtime's `javaw.exe`, or brings the real one back when the
 * wrapper isn't wanted or can't run. `prepareGpuWrapper` decides which, `installWrapper` gets hold
 * of the wrapper's file, and `replaceJavaw` backs up and swaps. The backup beside `javaw.exe` is
 * the state that lasts between launches: while it exists, it holds the real Java. Failures end in
 * a log line and undefined, so that the launch can go on with plain `javaw.exe`.
 */
import { existsSync } from 'node:fs';
import { copyFile, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { within, type Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { haveSameBytes } from '../../base/files/hash.ts';
import { renameFile } from '../../base/files/held-files.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { appSettings } from '../../core/settings.ts';
import { JAVA_WRAPPER_COMPONENT } from '../../gamefiles/java/components.ts';
import { REPLACED_JAVA } from '../../gamefiles/java/runtime-folders.ts';
import type { JavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';
import { hostPlatform } from '../../gamefiles/libraries/platform.ts';
import { useGpuWrapper } from './dedicated-gpu.ts';
import type { RuntimeChecks } from './runtime-checks.ts';

const log = createLogger('Game/Gpu');

const JAVAW = 'javaw.exe';

/** The wrapper needs them, and not every runtime brings them along. */
const REQUIRED_DLLS = ['msvcp140.dll', 'vcruntime140.dll'];

/** The wait for each step, since the game starts without the wrapper, too. */
const PATIENCE_MS = 15_000;

/**
 * Counts up for each replacement, so that two running at once in this process don't write to the
 * same temporary file.
 */
let temporaryFiles = 0;

export interface WrapperTools {
  /**
   * Only the methods used here, so that a small object can stand in for the whole manager.
   */
  java: Pick<
    JavaRuntimeManager,
    'isInstalled' | 'isAvailable' | 'downloadComponent' | 'getExecutablePath'
  >;
  checks: RuntimeChecks;
  clock: Clock;
  report: (status: string) => void;
}

/** Returns the wrapper that asks Windows for the dedicated card, or undefined if it isn't used. */
export async function prepareGpuWrapper(
  instance: InstanceRecord,
  { gameArch }: ResolvedVersion,
  javaPath: string,
  tools: WrapperTools,
): Promise<string | undefined> {
  if (!platformInfo.isWindows) return undefined;
  // The wrapper is built for this machine, and can't load a Java for another processor.
  const canLoadJava = gameArch === hostPlatform().arch;
  if (canLoadJava && useGpuWrapper(instance, appSettings, javaPath)) {
    return placeGpuWrapper(javaPath, tools);
  }
  // An earlier launch may have left the wrapper in this runtime, so not wanting it now means
  // undoing that as well.
  await restoreJavaw(path.dirname(javaPath));
  return undefined;
}

/**
 * Backs up the runtime's `javaw.exe` and puts the wrapper there. The wrapper needs this name, by
 * which graphics drivers recognise the game. Returns undefined if this fails.
 */
export async function placeGpuWrapper(
  javaPath: string,
  tools: WrapperTools,
): Promise<string | undefined> {
  const wrapper = await installWrapper(tools);
  if (!wrapper) return undefined;
  const runtimeDir = path.dirname(javaPath);
  // Checked in the folder of the Java that will run, since runtimes differ in what they bring.
  if (!REQUIRED_DLLS.every((name) => existsSync(path.join(runtimeDir, name)))) {
    log.info('Runtime lacks the VC++ runtime DLLs (e.g. jre-legacy); launching with javaw.');
    await restoreJavaw(runtimeDir);
    return undefined;
  }
  return (await replaceJavaw(javaPath, wrapper)) ? javaPath : undefined;
}

export async function restoreJavaw(runtimeDir: string): Promise<void> {
  const saved = path.join(runtimeDir, REPLACED_JAVA);
  // Without a backup nothing was replaced, so there is nothing to undo.
  if (!existsSync(saved)) return;
  try {
    // Renaming overwrites the wrapper and uses up the backup in one step, so a backup that is
    // still there means the real Java isn't back yet.
    await rename(saved, path.join(runtimeDir, JAVAW));
    log.info('Restored the original javaw.exe.');
  } catch {
    log.info('Could not restore javaw.exe yet (in use?); keeping the backup for next launch.');
  }
}

/** A step that takes too long goes on, for the next launch. */
async function installWrapper({
  java,
  checks,
  clock,
  report,
}: WrapperTools): Promise<string | undefined> {
  if (java.isInstalled(JAVA_WRAPPER_COMPONENT)) {
    const check = checks.check(JAVA_WRAPPER_COMPONENT, {
      onDamage() {
        log.warn('Dedicated GPU wrapper is corrupted. Repairing...');
        report('Repairing GPU wrapper');
      },
    });
    const result = await within(PATIENCE_MS, check, clock);
    // `within` gives undefined when the time is up, so a check that is too slow and a repair that
    // failed both end here.
    if (!result?.success) return without('could not be repaired');
  } else {
    // No answer in time counts as not available.
    if (!(await within(PATIENCE_MS, java.isAvailable(JAVA_WRAPPER_COMPONENT), clock))) {
      return without('is not available for this platform');
    }
    log.info('Dedicated GPU wrapper is missing. Installing...');
    report('Installing GPU wrapper');
    const download = java.downloadComponent(JAVA_WRAPPER_COMPONENT);
    const result = await within(PATIENCE_MS, download, clock);
    // Only the waiting ends here. The download isn't cancelled, so a later launch may find the
    // component installed.
    if (!result) return without('is still being downloaded');
    if (!result.success) {
      const note = result.antivirusSuspected
        ? ' (download may have been blocked by antivirus)'
        : '';
      log.warn(`Could not install the dedicated GPU wrapper${note}; launching with javaw.`);
      return undefined;
    }
  }
  const executable = java.getExecutablePath(JAVA_WRAPPER_COMPONENT);
  return executable ?? without('executable not found after install');
}

/**
 * Returns undefined so that callers can log and leave in a single statement.
 */
function without(reason: string): undefined {
  log.warn(`Dedicated GPU wrapper ${reason}; launching with javaw.`);
}

async function replaceJavaw(javaw: string, wrapper: string): Promise<boolean> {
  const saved = path.join(path.dirname(javaw), REPLACED_JAVA);
  const temporary = `${javaw}.${process.pid}.${temporaryFiles++}.tmp`;
  try {
    // Comparing the contents also notices an updated wrapper: the bytes then differ, and the newer
    // one is put in place below.
    if (await haveSameBytes(javaw, wrapper)) {
      log.info('Dedicated GPU wrapper already in place as javaw.exe.');
      return true;
    }
    // Only the first replacement makes a backup. When a newer wrapper comes, `javaw.exe` is the
    // older wrapper, and copying it again would destroy the only copy of the real Java.
    if (!existsSync(saved) && existsSync(javaw)) await copyFile(javaw, saved);
    // Copied under another name in the same folder first, so that a copy that breaks off leaves
    // `javaw.exe` whole.
    await copyFile(wrapper, temporary);
    await renameFile(temporary, javaw);
    log.info('Replaced javaw.exe with the dedicated GPU wrapper.');
    return true;
  } catch (error) {
    // Clears away a half-made copy. `force` accepts that there may be none, and a failure here
    // mustn't hide the error logged below.
    await rm(temporary, { force: true }).catch(() => undefined);
    log.warn(
      'Could not replace javaw.exe with the GPU wrapper; launching with javaw.',
      errorMessage(error),
    );
    return false;
  }
}
