/** What content that is switched off has behind its name, so that the game passes it over. */
const MARK = /(?<=[^/\\])\.disabled$/i;

/** Takes a name or a path. */
export function isSwitchedOff(filePath: string): boolean {
  return MARK.test(filePath);
}

/** How a file is called while it is switched on or off. */
export function pathWhen(enabled: boolean, filePath: string): string {
  if (enabled) return filePath.replace(MARK, '');
  return isSwitchedOff(filePath) ? filePath : `${filePath}.disabled`;
}

/** How a file is called once somebody has switched it. */
export function switchedPath(filePath: string): string {
  return pathWhen(isSwitchedOff(filePath), filePath);
}
