/*
 * Waits for an installation that nobody else awaits, logs how it ends and reports a failure to the
 * windows.
 */
import type { InstallResult } from '../../../bridge/records/installation.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { broadcastToWindows } from '../../core/bridge.ts';

const log = createLogger('Instances');

/** Tells the windows if a background installation fails. `label` names it in the log. */
export async function followInstall(
  label: string,
  { id, name }: InstanceRecord,
  install: Promise<InstallResult>,
): Promise<void> {
  const failed = (error: string): void => {
    log.error(`${label} failed for instance ${id}:`, error);
    broadcastToWindows('instance:installation-error', {
      instanceId: id,
      instanceName: name,
      error: error || 'Installation failed',
    });
  };
  // An installation can fail by its result or by rejecting. Both end in `failed`, because callers
  // drop this promise with `void` and would not notice a rejection.
  try {
    const result = await install;
    if (result.success) log.info(`${label} completed for instance ${id}`);
    else failed(result.error);
  } catch (error) {
    failed(errorMessage(error));
  }
}
