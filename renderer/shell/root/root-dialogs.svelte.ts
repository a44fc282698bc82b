/** Whether each of these dialogs is open. They have no stores of their own. */
class RootDialogs {
  newInstance = $state(false);
  analyticsConsent = $state(false);
  performanceSuggestion = $state(false);
}

export const rootDialogs = new RootDialogs();
