/**
 * Keeps what the player has chosen, by name, in the fragment of the window's address. A window that
 * was hidden is opened anew at that address. A new start of the program forgets the choices.
 */
export function keepInAddress(name: string, value: unknown): void {
  const kept = fragment();
  kept.set(name, JSON.stringify(value));
  history.replaceState(null, '', `#${kept}`);
}

export function keptInAddress<Value>(name: string): Value | undefined {
  const text = fragment().get(name);
  return text === null ? undefined : (JSON.parse(text) as Value);
}

function fragment(): URLSearchParams {
  return new URLSearchParams(location.hash.slice(1));
}
