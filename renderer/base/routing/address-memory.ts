/**
 * Keeps a value, such as the page on screen, in the fragment of the window's address. The value is
 * still there when a hidden window loads its page again, but not when the program is restarted.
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
