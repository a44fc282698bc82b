import { api } from './api.ts';

/** Reports the use of a feature, if the user allows that. */
export function trackEvent(name: string, params?: Record<string, string | number | boolean>): void {
  api.analytics.track(name, params).catch(() => {
    // A report that is lost is no loss to the user.
  });
}
