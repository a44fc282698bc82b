import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { makerLinks } from '../../base/maker-links.ts';
import {
  loadFirstRunCompleted,
  saveFirstRunCompleted,
} from '../../base/preferences/storage-keys.ts';
import { themeStore } from '../../base/theme/theme-store.svelte.ts';
import { m } from '../../messages/messages.ts';
import { rootDialogs } from './root-dialogs.svelte.ts';

/**
 * Shows the dialogs of a start one after the other: a newcomer is asked about analytics, and then
 * told of the early access. The dialogs stay hidden until the main layout is shown.
 */
export async function showStartNotices(): Promise<void> {
  try {
    const [{ analyticsConsentChosen }, { analytics }] = await Promise.all([
      api.settings.getAll(),
      api.app.getFeatures(),
    ]);
    if (analytics && !analyticsConsentChosen) rootDialogs.analyticsConsent = true;
    else tellOfEarlyAccess(suggestPerformanceMode);
  } catch (error) {
    console.warn('The questions of the start wait for the next one:', error);
    tellOfEarlyAccess();
  }
}

export function chooseAnalytics(allowed: boolean): void {
  rootDialogs.analyticsConsent = false;
  api.settings
    .set({ disableAnalytics: !allowed, analyticsConsentChosen: true })
    .catch((error: unknown) => console.warn('The next start asks about analytics again:', error));
  tellOfEarlyAccess();
}

export function choosePerformanceMode(enabled: boolean): void {
  rootDialogs.performanceSuggestion = false;
  themeStore.markPerformanceModeSuggested();
  if (enabled) themeStore.setPerformanceMode(true);
}

/** Shows the notice if the user has never closed it. `goOn` runs after the notice is closed. */
function tellOfEarlyAccess(goOn?: () => void): void {
  if (loadFirstRunCompleted()) {
    goOn?.();
    return;
  }
  showAlert({
    title: m.beta_notice_title(),
    message: makerLinks.discord ? m.beta_notice_message() : m.beta_notice_message_without_reports(),
    wide: true,
    onClose: () => {
      saveFirstRunCompleted(true);
      goOn?.();
    },
  });
}

async function suggestPerformanceMode(): Promise<void> {
  rootDialogs.performanceSuggestion = await themeStore.shouldSuggestPerformanceMode();
}
