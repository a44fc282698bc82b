import { describe, expect, test } from 'vitest';
import type { InstancePatch, InstanceRecord } from '../../../bridge/records/instances.ts';
import { sampleInstance } from '../../base/testing/sample-records.ts';
import { InstanceEdits } from './instance-edits.svelte.ts';

const SETTINGS: Partial<InstanceRecord> = {
  memoryMax: 6144,
  resolution: { width: 1280, height: 720, fullscreen: false },
  launcherVisibility: 'close',
  javaPath: '/opt/java/bin/java',
  javaComponent: 'java-runtime-delta',
  jvmArgs: ['-XX:+UseZGC', '-Dname=two words'],
  envVars: 'A=1\nB=2',
  disableDiscordRpc: false,
  useDedicatedGpu: false,
  customLaunchHooks: true,
  preLaunchCommand: 'mount /games',
  wrapperCommand: 'gamemode %command%',
  postExitCommand: 'umount /games',
  allowModpackModUpdates: true,
  compatibilityMode: true,
  dns: true,
  lan: true,
};

describe('the edited settings of an instance', () => {
  test('change nothing until the user does', () => {
    const { name, icon } = sampleInstance();
    const edits = new InstanceEdits(sampleInstance(SETTINGS));
    expect(edits.toPatch('Meadow')).toEqual({ name, icon, ...SETTINGS });
  });

  test('name every setting, so that those without a value are removed', () => {
    const patch = new InstanceEdits(sampleInstance()).toPatch('Meadow');
    expect(Object.keys(patch).sort()).toEqual(['name', 'icon', ...Object.keys(SETTINGS)].sort());
  });

  test.each<[Partial<InstanceEdits>, InstancePatch]>([
    [{ name: '  ' }, { name: 'Meadow' }],
    [{ memoryMax: 0 }, { memoryMax: undefined }],
    [{ memoryMax: 3000.4 }, { memoryMax: 3000 }],
    [{ width: -1280, height: 720 }, { resolution: undefined }],
    [{ width: 1280 }, { resolution: undefined }],
    [{ width: 1280, fullscreen: true }, { resolution: { fullscreen: true } }],
    [{ jvmArgs: ' \n\n ' }, { jvmArgs: undefined }],
    [{ jvmArgs: '-Da\n\n -Db' }, { jvmArgs: ['-Da', ' -Db'] }],
    [{ preLaunchCommand: 'mount' }, { customLaunchHooks: false, preLaunchCommand: undefined }],
    [{ discordRpc: 'disabled' }, { disableDiscordRpc: true }],
  ])('%o is stored as %o', (changes, stored) => {
    const edits = Object.assign(new InstanceEdits(sampleInstance()), changes);
    expect(edits.toPatch('Meadow')).toMatchObject(stored);
  });
});
