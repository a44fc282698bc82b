/*
 * Checks which changes `InstanceEdits` hands over for saving. Each test builds the edits from a
 * sample record, assigns fields as the dialog would, and compares the patch from `toPatch` with
 * the expected one.
 */
import { describe, expect, test } from 'vitest';
import type { InstancePatch, InstanceRecord } from '../../../bridge/records/instances.ts';
import { sampleInstance } from '../../base/testing/sample-records.ts';
import { InstanceEdits } from './instance-edits.svelte.ts';

/**
 * The two `false` flags matter: they are choices of their own and must not be confused with a
 * missing value, which means that the launcher's setting applies.
 */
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
    expect(new InstanceEdits(sampleInstance(SETTINGS)).toPatch()).toEqual({});
    expect(new InstanceEdits(sampleInstance()).toPatch()).toEqual({});
  });

  test('remove emptied values, and once stored contain only later changes', () => {
    const edits = new InstanceEdits(sampleInstance(SETTINGS));
    Object.assign(edits, { name: 'Hills', envVars: '' });
    const patch = edits.toPatch();
    expect(patch).toEqual({ name: 'Hills', envVars: undefined });
    // `toEqual` treats an undefined property like a missing one, but the key has to be there,
    // since it is what deletes the stored value.
    expect(Object.keys(patch)).toContain('envVars');
    edits.noteStored(patch);
    expect(edits.toPatch()).toEqual({});
    edits.name = 'Meadow';
    expect(edits.toPatch()).toEqual({ name: 'Meadow' });
  });

  // An empty patch means the input was ignored or equals what is stored: a width without a height,
  // or a command while the launch hooks are off.
  test.each<[Partial<InstanceEdits>, InstancePatch]>([
    [{ name: '  ' }, {}],
    [{ memoryMax: 0 }, {}],
    [{ memoryMax: 3000.4 }, { memoryMax: 3000 }],
    [{ width: -1280, height: 720 }, {}],
    [{ width: 1280 }, {}],
    [{ width: 1280, fullscreen: true }, { resolution: { fullscreen: true } }],
    [{ jvmArgs: ' \n\n ' }, {}],
    [{ jvmArgs: '-Da\n\n -Db' }, { jvmArgs: ['-Da', ' -Db'] }],
    [{ preLaunchCommand: 'mount' }, {}],
    [{ discordRpc: 'disabled' }, { disableDiscordRpc: true }],
  ])('%o is stored as %o', (changes, stored) => {
    const edits = Object.assign(new InstanceEdits(sampleInstance()), changes);
    expect(edits.toPatch()).toEqual(stored);
  });
});
