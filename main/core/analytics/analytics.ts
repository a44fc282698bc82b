/*
 * Gathers usage events from the main process and from pages into one analytics client.
 * `startAnalytics` does nothing without a configured collector; otherwise it starts the client,
 * ties it to quitting and to the opt-out setting, and tracks the launch. Pages' events arrive
 * through the bridge, and their parameters are sanitized before the same client gets them.
 */
import { release } from 'node:os';
import { API } from '../../../bridge/api.ts';
import { systemClock } from '../../base/clock.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { service } from '../../base/service.ts';
import { getPlatform } from '../../platform/current.ts';
import { serve } from '../bridge.ts';
import { buildSettings } from '../build-settings.ts';
import { appSettings, getAnalyticsClientId, onSettingsChanged } from '../settings.ts';
import { BUILD_CHANNEL } from '../updater/channels.ts';
import { VERSION } from '../version.ts';
import { AnalyticsClient } from './analytics-client.ts';
import { sanitizeAnalyticsParams } from './analytics-params.ts';

const getAnalyticsClient = service(
  () =>
    new AnalyticsClient({
      measurementId: buildSettings.analyticsMeasurementId,
      apiSecret: buildSettings.analyticsApiSecret,
      settings: appSettings,
      clock: systemClock,
    }),
);

export function hasAnalyticsCollector(): boolean {
  return getAnalyticsClient().isConfigured;
}

/** Begins to gather usage events. The first one is the program's start. */
export function startAnalytics(): void {
  const client = getAnalyticsClient();
  // If nothing can be sent, the player needs no id: `getAnalyticsClientId` would create one.
  if (!client.isConfigured) return;
  client.start(getAnalyticsClientId(), {
    app_version: VERSION,
    build_channel: BUILD_CHANNEL,
    platform: platformInfo.platform,
    os_version: release(),
  });
  getPlatform().app.on('beforeQuit', () => client.stop());
  onSettingsChanged((change) => {
    // Changes of other settings lack this key and leave the opt-out alone. A key that is present
    // but undefined counts as not opted out.
    if ('disableAnalytics' in change) client.setOptOut(change.disableAnalytics ?? false);
  });
  client.track('app_launched');
}

export function registerAnalyticsRequests(): void {
  serve(API.analytics, {
    track: (name, params) => {
      // A page can send a name of another type: such an event is dropped without an error.
      if (typeof name === 'string') {
        getAnalyticsClient().track(name, sanitizeAnalyticsParams(params));
      }
    },
  });
}
