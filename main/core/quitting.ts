let quitting = false;

/** True once the program has begun to quit: the main window then closes instead of being hidden. */
export function isQuitting(): boolean {
  return quitting;
}

export function setQuitting(): void {
  quitting = true;
}
