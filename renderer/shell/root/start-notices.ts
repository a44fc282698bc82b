import { m } from '../../messages/messages.ts';
import { showAlert } from '../alerts/alert-dialog-store.svelte.ts';
import { api } from '../api.ts';
import { loadFirstRunCompleted, saveFirstRunCompleted } from '../preferences/storage-keys.ts';
import { themeStore } from '../theme/theme-store.svelte.ts';
import { rootDialogs } from './root-dialogs.svelte.ts';

/**
 * What is asked and said at a start, one after the other. It waits for the main layout, whose
 * dialogs show it.
 */
export async function showStartNotices(): Promise<void> {
  try {
    const { analyticsConsentChosen } = await api.settings.getAll();
    if (!analyticsConsentChosen) rootDialogs.analyticsConsent = true;
    else rootDialogs.performanceSuggestion = await themeStore.shouldSuggestPerformanceMode();
  } catch (error) {
    console.warn('The questions of the start wait for the next one:', error);
  }
  if (!rootDialogs.analyticsConsent && !rootDialogs.performanceSuggestion) greetNewcomer();
}

export function chooseAnalytics(allowed: boolean): void {
  rootDialogs.analyticsConsent = false;
  api.settings
    .set({ disableAnalytics: !allowed, analyticsConsentChosen: true })
    .catch((error: unknown) => console.warn('The next start asks about analytics again:', error));
  greetNewcomer();
}

export function choosePerformanceMode(enabled: boolean): void {
  rootDialogs.performanceSuggestion = false;
  themeStore.markPerformanceModeSuggested();
  if (enabled) themeStore.setPerformanceMode(true);
  greetNewcomer();
}

function greetNewcomer(): void {
  if (loadFirstRunCompleted()) return;
  showAlert({
    title: m.beta_notice_title(),
    message: m.beta_notice_message(),
    wide: true,
    onClose: () => saveFirstRunCompleted(true),
  });
}
