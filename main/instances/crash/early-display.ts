const HELP_LINK = /\b(?:minecraftforge|neoforged)\.net\/\S*display-?errors/i;

/** If all of these are printed close together, they mean the same as the help link. */
const TRACES = [
  /FATAL ERROR in native method/i,
  /No context is current/i,
  /fml\.earlydisplay|fmlearlydisplay@/i,
];
const TRACES_WITHIN_LINES = 50;

/** Whether the game died of the loading window that Forge and NeoForge open early. */
export function hasEarlyDisplayFailure(lines: string[]): boolean {
  const lastSeen = TRACES.map(() => -Infinity);
  return lines.some((line, at) => {
    if (HELP_LINK.test(line)) return true;
    TRACES.forEach((trace, i) => {
      if (trace.test(line)) lastSeen[i] = at;
    });
    return at - Math.min(...lastSeen) <= TRACES_WITHIN_LINES;
  });
}
