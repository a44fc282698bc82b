/** Dialogs that the root itself opens. */
class RootDialogs {
  newInstance = $state(false);
  analyticsConsent = $state(false);
  performanceSuggestion = $state(false);
}

export const rootDialogs = new RootDialogs();
