import { readFile } from 'node:fs/promises';
import { API } from '../../../bridge/api.ts';
import type { ShareLogResult } from '../../../bridge/records/crash.ts';
import { createLogger } from '../../base/log.ts';
import { serve } from '../../core/bridge.ts';
import { LOG_FILE } from '../../core/paths.ts';
import { shareCrashReport } from '../crash/crash-reports.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { shareRedacted } from './share-log.ts';

const log = createLogger('Game/Share');

const NOT_FOUND: ShareLogResult = { success: false, error: 'not_found' };

export function registerSharingRequests(): void {
  serve(API.app, {
    shareLauncherLog: () => unlessItFails(shareLauncherLog),
  });
  serve(API.game, {
    shareCrashReport: (instanceId, filename) =>
      unlessItFails(async () => {
        const instance = getInstanceManager().getInstance(instanceId);
        return instance ? shareCrashReport(instance, filename) : NOT_FOUND;
      }),
    shareLog: (instanceId, text) =>
      unlessItFails(async () => {
        const instance = getInstanceManager().getInstance(instanceId);
        return instance && text.trim() ? shareRedacted(text, `${instanceId} log`) : NOT_FOUND;
      }),
  });
}

async function shareLauncherLog(): Promise<ShareLogResult> {
  let text: string;
  try {
    text = await readFile(LOG_FILE, 'utf8');
  } catch (error) {
    log.warn('The log of the launcher could not be read:', error);
    return NOT_FOUND;
  }
  return text.trim() ? shareRedacted(text, 'launcher log') : NOT_FOUND;
}

async function unlessItFails(share: () => Promise<ShareLogResult>): Promise<ShareLogResult> {
  try {
    return await share();
  } catch (error) {
    log.error('Sharing failed:', error);
    return { success: false, error: 'unknown' };
  }
}
