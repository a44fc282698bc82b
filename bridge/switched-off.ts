/** The ending of a switched-off file's name, which makes the game ignore the file. */
const MARK = /(?<=[^/\\])\.disabled$/i;

/** Takes a name or a path. */
export function isSwitchedOff(filePath: string): boolean {
  return MARK.test(filePath);
}

/** Returns the path that the file has when it is switched on (`enabled`) or off. */
export function pathWhen(enabled: boolean, filePath: string): string {
  if (enabled) return filePath.replace(MARK, '');
  return isSwitchedOff(filePath) ? filePath : `${filePath}.disabled`;
}

/** The path that a file gets when it is switched: from on to off, or from off to on. */
export function switchedPath(filePath: string): string {
  return pathWhen(isSwitchedOff(filePath), filePath);
}
