import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';

/** Takes a record, or the path of an instance's folder. */
type Instance = string | Pick<InstanceRecord, 'directory'>;

function instanceDirOf(instance: Instance): string {
  return typeof instance === 'string' ? instance : instance.directory;
}

/** A disabled mod ends in ".jar.disabled". */
export const modsDir = inside('mods');
export const configDir = inside('config');
export const screenshotsDir = inside('screenshots');
export const crashReportsDir = inside('crash-reports');
/** Native libraries, one folder for each run. */
export const binDir = inside('bin');
/** Where a modpack is made ready before it takes its place: on the same volume, gone with the instance. */
export const modpackDir = inside('.modpack');
/** The pack itself. That of an import stays until the instance is complete. */
export const modpackFile = inside('.modpack/pack');

function inside(name: string): (instance: Instance) => string {
  return (instance) => path.join(instanceDirOf(instance), name);
}
