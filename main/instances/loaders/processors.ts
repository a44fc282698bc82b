import { existsSync } from 'node:fs';
import path from 'node:path';
import type { InstallerProcessor, ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { isVersionName } from '../../base/files/names.ts';
import { readZipEntry } from '../../base/files/zip-read.ts';
import { createLogger } from '../../base/log.ts';
import { LIBRARIES_DIR } from '../../core/paths.ts';
import { neededFiles } from '../../gamefiles/downloads/needed-files.ts';
import { platformForArch } from '../../gamefiles/libraries/platform.ts';
import { resolveLibraries } from '../../gamefiles/libraries/resolve-libraries.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import { clientJarPath } from '../../gamefiles/versions/version-folders.ts';
import type { InstallRun } from '../install/install-job.ts';
import { phaseProgress, type PhaseProgress } from '../install/phase-progress.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { copyClientMappings } from './client-mappings.ts';
import { isStepDone, markStepDone, readMade, redoStep, untilMade } from './install-mark.ts';
import { describeFailure, outputsOf, runJavaProgram } from './java-program.ts';
import { findPlayedVersions } from './played-versions.ts';
import { prepareProgramJava } from './prepare-java.ts';
import {
  libraryFile,
  libraryNamedBy,
  processorValues,
  substituteProcessorArg,
} from './processor-arguments.ts';
import { SharedFileCopies } from './shared-file-copies.ts';

const log = createLogger('Install/Loader');

const OUTPUT_BYTES = 1024 * 1024;

/** Whether a version has all that its loader's processors make; true without processors. */
export async function areProcessorsDone({ jar, processors }: ResolvedVersion): Promise<boolean> {
  return !processors?.length || isStepDone(markFileOf(jar));
}

/** Waits while processors replace files that this version uses. Versions can share files. */
export async function untilProcessorsEnd(version: ResolvedVersion): Promise<void> {
  await untilMade(await neededAndMade(version));
}

/** The paths of all files that a version needs, also of those that its processors have made. */
export async function neededAndMade(version: ResolvedVersion): Promise<string[]> {
  // Older marks don't name what was made, but most of it is among the files that the game needs.
  const needed = neededFiles(version).map((file) => file.path);
  const made = (await readMade(markFileOf(version.jar))) ?? [];
  return [...needed, ...made];
}

/** Runs the programs that complete a loader. The version's other files must be there already. */
export async function runProcessorsFor(
  run: InstallRun,
  version: ResolvedVersion,
  mcVersion: string,
): Promise<void> {
  const report = (text: string, figures?: Partial<PhaseProgress>): void =>
    run.onProgress(phaseProgress('running_processors', text, figures));
  if (!version.processors?.length) return;
  const markFile = markFileOf(version.jar);
  const isRedone = run.force && !findPlayedVersions().includes(version.id);
  if (!isRedone && (await isStepDone(markFile))) {
    log.info(`Skipping - sentinel exists: ${markFile}`);
    report('Already processed', { percentage: 100 });
    return;
  }

  const purpose = { what: 'the processor step', task: 'run processors' };
  const java = await prepareProgramJava(run, version, purpose);
  const values = processorValues(version, run.instanceDir, mcVersion);
  const processors = version.processors.filter(isForClient);
  const filesTotal = processors.length;
  report('Running processors...', { filesTotal });
  await redoStep(markFile, await findMade(findPlayedVersions()), async () => {
    // Processors may overwrite files that instances already use, so they get copies of these files.
    // They are looked up only now that `redoStep` has put this step's own old files aside: what is
    // missing can't be copied.
    const instances = getInstanceManager().getInstances();
    const shared = await findMade(instances.map(({ versionId }) => versionId));
    await using copies = new SharedFileCopies(shared, `${markFile}-copies`);
    const usedArgs: string[] = [];
    for (const [i, processor] of processors.entries()) {
      const percentage = Math.round((i / filesTotal) * 100);
      report(`Processor ${i + 1}/${filesTotal}`, { percentage, filesCompleted: i, filesTotal });
      const named = processor.args.map((arg) => substituteProcessorArg(arg, values, LIBRARIES_DIR));
      const args = await copies.replaceIn(named);
      const isDone = await copyClientMappings(args, version, mcVersion);
      if (!isDone) await runProcessor(i, { ...processor, args }, java, run);
      usedArgs.push(...named);
    }
    await markStepDone(markFile, findResults(usedArgs, version), { processorCount: filesTotal });
  });
  report('Processors complete', { percentage: 100, filesCompleted: filesTotal, filesTotal });
}

/** Returns the files that these versions' processors made, without those that are missing now. */
async function findMade(versions: readonly string[]): Promise<ReadonlySet<string>> {
  const marks = versions.filter(isVersionName).map(markFileOf);
  const files = await Promise.all(marks.map(readMade));
  return new Set(files.flatMap((made) => made ?? []).filter((file) => existsSync(file)));
}

export async function readJarMainClass(jar: string): Promise<string> {
  const manifest = await readZipEntry(jar, 'META-INF/MANIFEST.MF');
  if (!manifest) throw new Error(`No MANIFEST.MF in ${jar}`);
  // Lines that are too long go on in the next, after a space.
  const lines = manifest
    .toString('utf8')
    .replace(/\r?\n /g, '')
    .split(/\r?\n/);
  for (const line of lines) {
    const mainClass = /^Main-Class:(.*)/.exec(line.replace(/\s/g, ''))?.[1];
    if (mainClass) return mainClass;
  }
  throw new Error(`No Main-Class in ${jar}`);
}

async function runProcessor(
  index: number,
  { jar, classpath = [], args }: InstallerProcessor,
  java: string,
  { instanceDir, signal }: InstallRun,
): Promise<void> {
  const classPath = [...classpath, jar].map((name) => libraryFile(name, LIBRARIES_DIR));
  const mainClass = await readJarMainClass(libraryFile(jar, LIBRARIES_DIR));
  log.info(`[${index}] ${mainClass} args: ${JSON.stringify(args)}`);
  const end = await runJavaProgram({
    java,
    classPath,
    mainClass,
    args,
    folder: instanceDir,
    outputBytes: OUTPUT_BYTES,
    signal,
  });
  const stdout = end.stdout.trim();
  if (end.code !== 0) {
    log.error(`[${index}] ${mainClass} failed with exit code ${end.code}\n${outputsOf(end)}`);
    const name = `Processor ${index} (${mainClass})`;
    throw new VersionManagerError('FORGE_INSTALLER_FAILED', describeFailure(name, end));
  }
  if (stdout) log.info(`[${index}] stdout:\n${stdout}`);
}

function isForClient({ sides }: InstallerProcessor): boolean {
  return !sides?.length || sides.includes('client');
}

/** Returns the libraries that the processors made. `args` also name those that were only read. */
function findResults(args: string[], { libraries, gameArch }: ResolvedVersion): string[] {
  // An empty URL belongs to a library that the processors make.
  const brought = libraries.filter(
    ({ downloadable, downloads }) => downloadable === false || downloads?.artifact?.url !== '',
  );
  const platform = platformForArch(gameArch);
  const resolved = resolveLibraries(brought, platform, { forClasspath: false });
  const inputs = new Set(resolved.map((library) => library.path));
  const named = new Set(args.flatMap((arg) => libraryNamedBy(arg, LIBRARIES_DIR) ?? []));
  return [...named].filter(
    (file) => !inputs.has(file) && existsSync(path.join(LIBRARIES_DIR, file)),
  );
}

function markFileOf(jar: string): string {
  return path.join(path.dirname(clientJarPath(jar)), '.processors-done');
}
