import type { CrashFinding } from '../../../bridge/records/crash.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { createLogger } from '../../base/log.ts';
import { buildCrashContext } from '../crash/crash-context.ts';
import { getCrashWatcher } from '../crash/crash-reports.ts';
import { evaluateCrashRules } from '../crash/crash-rules.ts';
import { accountSnapshots, redactSensitive } from '../sharing/redaction.ts';
import { graphicsCards } from './dedicated-gpu.ts';
import type { RunningGame } from './running-game.ts';

const log = createLogger('Game/Analysis');

/** How many of the game's last lines are copied into the launcher's own log. */
const CRASH_LOG_TAIL_LINES = 40;

/** Writes the crash into the launcher's own log. Returns its reasons if any are recognised. */
export async function analyzeCrash(
  { instance, monitor, exitCode, startTime }: RunningGame,
  lines: string[],
): Promise<CrashFinding[] | undefined> {
  const crashHint = monitor.getCrashHint();
  const tail = lines.slice(-CRASH_LOG_TAIL_LINES).join('\n');
  log.warn(
    `${instance.name} crashed with code ${exitCode}, crash report: ${crashHint ?? 'none'}\n` +
      redactSensitive(tail, accountSnapshots()),
  );
  try {
    const context = await buildCrashContext(instance, lines, startTime, graphicsCards);
    const findings = evaluateCrashRules(context);
    if (findings.length === 0) return undefined;
    log.info(`Recognised crash reason(s): ${findings.map(({ id }) => id).join(', ')}`);
    return findings;
  } catch (error) {
    log.error('Crash analysis failed:', error);
    return undefined;
  }
}

/** Shows the crash report named in the game's output, and any that the game has just written. */
export async function showCrashReports(
  instance: InstanceRecord,
  crashHint: string | undefined,
): Promise<void> {
  try {
    if (crashHint) await getCrashWatcher().report(instance, crashHint);
    await getCrashWatcher().lookAgain(instance.id);
  } catch (error) {
    log.warn('Failed to show the crash report:', error);
  }
}
