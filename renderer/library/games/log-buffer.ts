/** Games repeat themselves, but not for so long. */
const COMPARED_LINES = 100;

/** Whoever knows it can play in the player's name until the game ends. */
const SESSION_ID_MARKER = '(Session ID is';

/** For every log that is shown, copied or saved. */
export function censorSessionId(lines: readonly string[]): string[] {
  return lines.map((line) => {
    const at = line.indexOf(SESSION_ID_MARKER);
    return at < 0 ? line : `${line.slice(0, at)}${SESSION_ID_MARKER} <censored>)`;
  });
}

/** How many lines of the log before are missing at the top of the log after. */
export function countDroppedLines(before: readonly string[], after: readonly string[]): number {
  const compared = Math.min(after.length, COMPARED_LINES);
  const isSameFrom = (start: number) => {
    for (let i = 0; i < compared && start + i < before.length; i++) {
      if (before[start + i] !== after[i]) return false;
    }
    return true;
  };
  let dropped = 0;
  while (!isSameFrom(dropped)) dropped++;
  return dropped;
}
