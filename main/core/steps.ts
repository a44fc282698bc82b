import { errorMessage, StartError } from '../base/errors.ts';
import { createLogger } from '../base/log.ts';
import { tellFailure } from '../platform/failure-message.ts';
import { Installation } from '../platform/installation.ts';
import { LOG_FILE, PROGRAM_DIR } from './paths.ts';

const log = createLogger('Startup');

export interface Step {
  name: string;
  run: (args: string[]) => unknown;
  /** Logged when the step fails; the start then goes on. Without it, a failure ends the start. */
  onFailure?: string;
}

/** Runs the steps of the program's start. Each waits for the one before. */
export async function runSteps(steps: Step[], args: string[]): Promise<void> {
  for (const { name, run, onFailure } of steps) {
    const began = performance.now();
    try {
      await run(args);
    } catch (error) {
      if (onFailure === undefined) throw error;
      log.warn(onFailure, error);
    }
    log.debug(`${name}: ${Math.round(performance.now() - began)} ms`);
  }
}

/**
 * Tells the player that the program could not start, installs an update if there is one, and ends
 * the program. With the update, the next start may succeed.
 */
export async function failStart(
  error: unknown,
  installUpdate?: () => Promise<void>,
): Promise<never> {
  log.error('Start failed:', error);
  // Doesn't tell the player if this version is on trial: the old one starts next, and may work.
  if (!Installation.of(PROGRAM_DIR)?.isOnTrial) {
    // The player needs one line that says what to do, not where in the program it happened.
    tellFailure(
      error instanceof StartError
        ? error.message
        : `Tarnwick could not start: ${errorMessage(error)}. The log says more: ${LOG_FILE}`,
    );
    await installUpdate?.().catch((reason: unknown) => log.error('No update:', reason));
  }
  process.exit(1);
}
