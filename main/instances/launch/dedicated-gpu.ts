import type { CrashFixResult } from '../../../bridge/records/crash.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { AppSettings } from '../../../bridge/records/settings.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo, type PlatformName } from '../../base/platform-info.ts';
import { describeGpuInfo, getGpuInfo } from '../../core/gpu-info.ts';
import { appSettings } from '../../core/settings.ts';
import type { GraphicsCards } from '../crash/crash-context.ts';
import { customJavaPath } from '../records/custom-java.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { describeGpuOffload, getGpuOffload, offloadVariables } from './gpu-offload.ts';

const log = createLogger('Game/Gpu');

type GpuSettings = Pick<AppSettings, 'preferDedicatedGpu'>;

/** The functions with which the crash analysis learns about the graphics cards. */
export const graphicsCards: GraphicsCards = {
  getGpuInfo,
  getGpuOffload,
  canEnableDedicatedGpu: (instance, hasOffloadTarget) =>
    canEnableDedicatedGpu(instance, appSettings, hasOffloadTarget),
};

export function wantsDedicatedGpu(instance: InstanceRecord, settings: GpuSettings): boolean {
  return instance.useDedicatedGpu ?? settings.preferDedicatedGpu;
}

/** Whether the game starts through the wrapper that asks Windows for the dedicated card. */
export function useGpuWrapper(
  instance: InstanceRecord,
  settings: GpuSettings,
  javaPath: string,
  platform: PlatformName = platformInfo.platform,
): boolean {
  const isOwn = javaPath === customJavaPath(instance);
  return platform === 'win32' && wantsDedicatedGpu(instance, settings) && !isOwn;
}

/** Whether the player would gain something by asking for the dedicated card. */
export function canEnableDedicatedGpu(
  instance: InstanceRecord,
  settings: GpuSettings,
  hasOffloadTarget: boolean,
  platform: PlatformName = platformInfo.platform,
): boolean {
  if (wantsDedicatedGpu(instance, settings)) return false;
  if (platform === 'linux') return hasOffloadTarget;
  return platform === 'win32' && !customJavaPath(instance);
}

/** Variables with which a game on Linux draws on the dedicated card. */
export async function dedicatedGpuEnv(
  instance: InstanceRecord,
  settings: GpuSettings,
): Promise<Record<string, string>> {
  if (!platformInfo.isLinux || !wantsDedicatedGpu(instance, settings)) return {};
  const offload = await getGpuOffload();
  const variables = offloadVariables(offload);
  const texts = Object.entries(variables).map(([name, value]) => `${name}=${value}`);
  const description = describeGpuOffload(offload);
  log.info(
    texts.length > 0
      ? `Dedicated GPU: ${description}, setting ${texts.join(', ')}`
      : `Dedicated GPU: enabled, but ${description}, launching unchanged`,
  );
  return variables;
}

/** Makes the game use the dedicated card: the fix for a crash in the other card's driver. */
export function enableDedicatedGpu({ id, useDedicatedGpu }: InstanceRecord): CrashFixResult {
  if (platformInfo.platform === 'darwin') return { ok: false, reason: 'not-applicable' };
  if (useDedicatedGpu === true) return { ok: true, changed: false };
  getInstanceManager().updateInstance(id, { useDedicatedGpu: true });
  return { ok: true, changed: true };
}

export async function logGraphicsCards(): Promise<void> {
  const startup = createLogger('Startup');
  const info = await getGpuInfo();
  const note = info.hasDedicated ? ' (dedicated available)' : '';
  startup.info(`GPU: ${describeGpuInfo(info)}${note}`);
  if (platformInfo.isLinux)
    startup.info(`GPU offload: ${describeGpuOffload(await getGpuOffload())}`);
}
