/*
 * Works out which Java options an instance would start with if the player had set none for it.
 * Options from the launcher's settings come first, then those that the resolved version suggests,
 * then a fixed G1 list. The result's `source` tells the last two apart, but settings also count as
 * `fallback`.
 */
import type { DefaultJvmArgs } from '../../../bridge/records/game.ts';
import { errorMessage } from '../../base/errors.ts';
import { appSettings } from '../../core/settings.ts';
import { hostPlatform } from '../../gamefiles/libraries/platform.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { LaunchArguments } from './arguments.ts';
import { DEFAULT_G1_JVM_ARGS, effectiveLaunchOptions, usableJvmArgs } from './launch-options.ts';

/**
 * Spreading this copies only the reference to `args`, so results share one array that must not be
 * changed in place.
 */
const FALLBACK: Pick<DefaultJvmArgs, 'args' | 'source'> = {
  args: [...DEFAULT_G1_JVM_ARGS],
  source: 'fallback',
};

/** The options with which Java starts when the instance has none of its own. Never throws. */
export async function getDefaultJvmArgs(instanceId: string): Promise<DefaultJvmArgs> {
  const instances = getInstanceManager();
  const instance = instances.getInstance(instanceId);
  if (!instance) return { success: false, error: 'Instance not found', args: [] };
  // The copy hides the instance's own options but keeps its other fields, and leaves the record
  // untouched.
  const { jvmArgs } = effectiveLaunchOptions({ ...instance, jvmArgs: [] }, appSettings);
  if (jvmArgs) return { success: true, args: jvmArgs, source: 'fallback' };
  try {
    const version = await instances.resolveInstanceVersion(instanceId);
    if (!version) return { success: true, ...FALLBACK };
    const suggested = new LaunchArguments({
      version,
      instance,
      platform: hostPlatform(),
      gameDirectory: instance.directory,
      nativesDirectory: '',
      librariesDirectory: '',
      assetsDirectory: '',
      classpath: '',
      features: {},
    }).buildDefaultUserJvmArguments();
    if (suggested.length === 0) return { success: true, ...FALLBACK };
    return { success: true, args: usableJvmArgs(suggested), source: 'manifest' };
  } catch (error) {
    // Unlike an unknown instance, a failure here still delivers usable options beside the error.
    return { success: false, error: errorMessage(error) || 'Failed to get args', ...FALLBACK };
  }
}
