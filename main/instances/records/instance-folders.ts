import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';

/** An instance's record, or the path of its folder. */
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
/** A modpack's files are prepared here, and then moved to their places in the instance. */
export const modpackDir = inside('.modpack');
/** The modpack's own file. After an import it is kept until the instance is complete. */
export const modpackFile = inside('.modpack/pack');

function inside(name: string): (instance: Instance) => string {
  return (instance) => path.join(instanceDirOf(instance), name);
}
