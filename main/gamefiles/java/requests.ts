/*
 * Answers requests about Java by handing them to one `JavaRuntimeManager`, and describes the
 * operating system to whoever asks. Source preferences bypass the manager: they are checked here
 * and kept in the settings. A delete first has to pass the check that nothing plays. The
 * description of the system joins two separate lookups, so that when one fails the fields of the
 * other are still filled.
 */
import { API } from '../../../bridge/api.ts';
import type { JavaDeleteResult, JavaSource } from '../../../bridge/records/java.ts';
import type { OsInfo } from '../../../bridge/records/system.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { serve } from '../../core/bridge.ts';
import { assertNothingPlays } from '../../core/idle-checks.ts';
import { appSettings, setJavaSourceOverride } from '../../core/settings.ts';
import { getPlatform } from '../../platform/current.ts';
import { hostPlatform } from '../libraries/platform.ts';
import { runtimePlatformKey } from './runtime-folders.ts';
import type { JavaRuntimeManager } from './runtime-manager.ts';

const log = createLogger('Java');

const SOURCES: readonly JavaSource[] = ['auto', 'mojang', 'temurin', 'zulu'];

export function registerJavaRequests(java: JavaRuntimeManager): void {
  serve(API.java, {
    isInstalled: (component) => java.isInstalled(component),
    isAvailable: (component) => java.isAvailable(component),
    getInstalled: () => java.getInstalledComponents(),
    getAvailable: () => java.getAvailableComponents(),
    getAllComponents: () => java.getAllComponents(),
    getExecutablePath: (component) => java.getExecutablePath(component),
    getInfo: (component) => java.getRuntimeInfo(component),
    getInstalledVersion: (component) => java.getInstalledVersion(component),
    // The record decides first, since only third-party runtimes have one. An installed runtime
    // without a record counts as `mojang`, and one that is neither recorded nor installed gives
    // null.
    getProvider: (component) =>
      java.getInstalledProviderMetadata(component)?.provider ??
      (java.isInstalled(component) ? 'mojang' : null),
    getDiskUsage: () => java.getDiskUsage(),
    getSourcePreferences: () => appSettings.javaSourceOverrides,
    setSourcePreference: (major, source) => {
      // A bad request is dropped without an error: a major of 17.5 or 0 changes nothing, and
      // neither does a source outside `SOURCES`.
      if (Number.isInteger(major) && major > 0 && SOURCES.includes(source)) {
        setJavaSourceOverride(major, source);
      }
    },
    install: (component) => java.downloadComponent(component),
    delete: (component) => deleteRuntime(component, java),
    verify: (component) => java.verifyComponent(component),
  });
  serve(API.app, { getOsInfo });
}

async function deleteRuntime(
  component: string,
  java: JavaRuntimeManager,
): Promise<JavaDeleteResult> {
  try {
    // A running game still needs the files of its runtime.
    assertNothingPlays();
  } catch (error) {
    return { success: false, error: errorMessage(error), errorCode: 'instance_running' };
  }
  return java.deleteComponent(component);
}

async function getOsInfo(): Promise<OsInfo> {
  return { ...(await readableSystem()), ...gamePlatform() };
}

async function readableSystem(): Promise<Pick<OsInfo, 'osName' | 'osVersion'>> {
  try {
    // The first word becomes the name and the rest the version: "Ubuntu 22.04 LTS" gives "Ubuntu"
    // and "22.04 LTS". A single word leaves the version empty.
    const [osName = '', ...rest] = (await getPlatform().system.readableName()).split(' ');
    return { osName, osVersion: rest.join(' ') };
  } catch (error) {
    log.debug('The name of the system is unknown:', errorMessage(error));
    return { osName: 'Unknown', osVersion: '' };
  }
}

function gamePlatform(): Pick<OsInfo, 'os' | 'arch' | 'mojangPlatform'> {
  try {
    const platform = hostPlatform();
    return {
      os: platform.os,
      arch: platform.arch as OsInfo['arch'],
      mojangPlatform: runtimePlatformKey(platform),
    };
  } catch {
    // `hostPlatform` fails on systems that the game doesn't run on.
    return { os: '', arch: '', mojangPlatform: '' };
  }
}
