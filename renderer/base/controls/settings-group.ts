import { getContext, setContext } from 'svelte';

const KEY = 'settingsGroup';

/** Tells the rows inside the current component that their group draws the frame. */
export function markSettingsGroup(): void {
  setContext(KEY, true);
}

export function isInSettingsGroup(): boolean {
  return getContext<true | undefined>(KEY) === true;
}
