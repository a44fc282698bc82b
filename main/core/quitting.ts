let quitting = false;

/** Set once quitting has begun; from then on closing the main window really closes it. */
export function isQuitting(): boolean {
  return quitting;
}

export function setQuitting(): void {
  quitting = true;
}
