import { API } from '../bridge/api.ts';
import { registerAccountRequests } from './accounts/requests.ts';
import { registerContentRequests } from './content/requests.ts';
import { registerAnalyticsRequests } from './core/analytics/analytics.ts';
import { connectBridge, holdServed } from './core/bridge.ts';
import { registerDataDirRequests } from './core/data-dir/requests.ts';
import { dataDirWaiting } from './core/data-dir/startup.ts';
import { registerMakerServicesRequests } from './core/maker-services/requests.ts';
import { registerNotificationRequests } from './core/notifications.ts';
import { registerSecurityRequests } from './core/security/requests.ts';
import { registerSettingsRequests } from './core/settings-requests.ts';
import { registerThemeRequests } from './core/theme.ts';
import { registerUpdaterRequests } from './core/updater/requests.ts';
import { getUpdateManager } from './core/updater/updater-service.ts';
import { registerAppWindowRequests } from './core/windows/requests.ts';
import { registerJavaRequests } from './gamefiles/java/requests.ts';
import { getJavaRuntimeManager } from './gamefiles/java/runtime-manager.ts';
import { registerVersionsRequests } from './gamefiles/versions/requests.ts';
import { registerInstanceRequests } from './instances/requests.ts';

export function registerRequests(): void {
  connectBridge();

  registerVersionsRequests();
  registerJavaRequests(getJavaRuntimeManager());
  registerInstanceRequests();
  registerContentRequests();
  // What these rooms serve waits until the data folder can be used: earlier, it could create an empty
  // folder while the drive is missing, or write into it while data is moved there. What concerns the
  // program itself needs no data folder.
  holdServed(dataDirWaiting, { except: API.app });

  registerAppWindowRequests();
  registerSettingsRequests();
  registerNotificationRequests();
  registerSecurityRequests();
  registerThemeRequests();
  registerUpdaterRequests(getUpdateManager());
  registerDataDirRequests();
  registerAccountRequests();
  registerMakerServicesRequests();
  registerAnalyticsRequests();
}
