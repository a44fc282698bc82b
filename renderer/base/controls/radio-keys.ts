const STEPS: Readonly<Record<string, number>> = {
  ArrowRight: 1,
  ArrowDown: 1,
  ArrowLeft: -1,
  ArrowUp: -1,
};

/** In a group of radio buttons Tab reaches the chosen one; the arrow keys choose the others. */
export function radioKeys(group: HTMLElement): () => void {
  const move = (event: KeyboardEvent): void => {
    const step = STEPS[event.key];
    if (step === undefined || event.altKey) return;
    const radios = [...group.querySelectorAll<HTMLButtonElement>('[role="radio"]:enabled')];
    const from = radios.indexOf(event.target as HTMLButtonElement);
    const next = radios.at((from + step) % radios.length);
    if (from < 0 || !next) return;
    event.preventDefault();
    next.click();
    next.focus();
  };
  group.addEventListener('keydown', move);
  return () => group.removeEventListener('keydown', move);
}
