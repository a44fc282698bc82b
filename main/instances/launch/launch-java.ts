import { existsSync } from 'node:fs';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { endedOrAborted } from '../../base/abort.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { findGameRuntime } from '../../gamefiles/java/game-runtime.ts';
import { assertRosettaFor, INSTALL_ROSETTA } from '../../gamefiles/java/rosetta.ts';
import type { JavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';
import { customJavaFor } from '../records/custom-java.ts';
import { GameRunnerError } from './launch-error.ts';
import type { RuntimeChecks } from './runtime-checks.ts';

const log = createLogger('Game/Java');

/** Long enough to ask a second vendor for the runtime if the first doesn't answer. */
const PATIENCE_MS = 45_000;

export interface JavaTools {
  java: Pick<
    JavaRuntimeManager,
    | 'isInstalled'
    | 'downloadComponent'
    | 'isAwaited'
    | 'getExecutablePath'
    | 'getInstalledVersion'
    | 'findMajor'
    | 'expectMajor'
  >;
  checks: RuntimeChecks;
  report: (status: string) => void;
}

/** Returns the instance's Java executable. Installs or repairs its runtime first if needed. */
export async function prepareJava(
  instance: InstanceRecord,
  version: ResolvedVersion,
  tools: JavaTools,
): Promise<string> {
  const custom = customJavaFor(instance, version);
  if (custom) {
    if (existsSync(custom)) return using(custom);
    throw javaNotFound(
      `Custom Java executable not found at "${custom}". Please verify the path in instance settings.`,
    );
  }

  const chosen = instance.javaComponent;
  const { wanted, present } = await findGameRuntime(version, tools.java, { chosen });
  await assertRosettaFor(wanted).catch((error: unknown) => {
    throw new GameRunnerError('ROSETTA_MISSING', errorMessage(error), INSTALL_ROSETTA);
  });
  const component = present === wanted ? wanted : await install(wanted, present, tools);
  await check(component, tools);
  const executable = tools.java.getExecutablePath(component);
  if (executable) return using(executable);
  throw javaNotFound(
    `Java runtime "${component}" is not installed. Please install it from Settings > Java.`,
  );
}

/** Returns the runtime to use: `component` or, if that can't be downloaded, `present`. */
async function install(
  component: string,
  present: string | undefined,
  { java, report }: JavaTools,
): Promise<string> {
  report('Installing Java runtime');
  const installing = java.downloadComponent(component);
  if (present) {
    await endedOrAborted(installing, AbortSignal.timeout(PATIENCE_MS));
    // If no data has come yet, the game starts without waiting any longer.
    if (java.isAwaited(component)) return present;
  }
  const result = await installing;
  if (result.success) return component;
  log.error(`Java runtime "${component}" could not be installed:`, result.error);
  if (present) return present;
  throw javaNotFound(
    result.antivirusSuspected
      ? `Could not install Java runtime "${component}". The download may have been blocked by ` +
          'antivirus. Please install it from Settings > Java.'
      : `Java runtime "${component}" could not be installed automatically. Please install it ` +
          'from Settings > Java.',
  );
}

async function check(component: string, { checks, report }: JavaTools): Promise<void> {
  const { success, error = '' } = await checks.check(component, {
    onCheck: () => report('Verifying runtime'),
    onDamage: () => report('Repairing Java runtime...'),
  });
  if (success) return;
  const message = `Java runtime "${component}" is corrupted and could not be repaired automatically. ${error}`;
  throw javaNotFound(message.trim());
}

function using(executable: string): string {
  log.info(`Using Java: ${executable}`);
  return executable;
}

function javaNotFound(message: string): GameRunnerError {
  return new GameRunnerError('JAVA_NOT_FOUND', message);
}
