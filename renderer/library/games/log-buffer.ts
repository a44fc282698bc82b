/** Enough lines to recognise a place in the log, although games repeat single lines. */
const COMPARED_LINES = 100;

/** The text before the session id. Whoever has that id can play in the player's name. */
const SESSION_ID_MARKER = '(Session ID is';

/** Hides the session id in a log, before the log is shown, copied or saved. */
export function censorSessionId(lines: readonly string[]): string[] {
  return lines.map((line) => {
    const at = line.indexOf(SESSION_ID_MARKER);
    return at < 0 ? line : `${line.slice(0, at)}${SESSION_ID_MARKER} <censored>)`;
  });
}

/** How many lines from the top of `before` are missing in `after`. */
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
