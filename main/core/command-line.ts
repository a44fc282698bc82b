/** Starts the program in the tray. */
export const HIDDEN_ARGUMENT = '--hidden';
/** Goes on for a run of which the player had no window in front. */
export const UNWATCHED_ARGUMENT = '--unwatched';
const LAUNCH_ARGUMENT = '--launch-instance';

/** Instance ids as the command line, shortcuts and the jump list may name them. */
export function isCommandLineInstanceId(id: string): boolean {
  return /^[A-Za-z0-9_-]{1,128}$/.test(id);
}

/** Starts the program with the instance to play. */
export function launchInstanceArg(id: string): string {
  return `${LAUNCH_ARGUMENT}=${id}`;
}

/** The instance that an argument list asks to start; later acceptable ones win over refused ones. */
export function parseLaunchInstanceArg(args: readonly string[]): string | null {
  for (const [at, arg] of args.entries()) {
    const candidate = arg.startsWith(`${LAUNCH_ARGUMENT}=`)
      ? arg.slice(LAUNCH_ARGUMENT.length + 1)
      : arg === LAUNCH_ARGUMENT
        ? args[at + 1]
        : undefined;
    if (candidate && isCommandLineInstanceId(candidate)) return candidate;
  }
  return null;
}

/**
 * The arguments of this run for the next one, which was not started to start an instance, and is told
 * anew whether to hide.
 */
export function argumentsForRelaunch(args: string[]): string[] {
  return args.filter(
    (arg, at) =>
      ![HIDDEN_ARGUMENT, UNWATCHED_ARGUMENT, LAUNCH_ARGUMENT].includes(arg) &&
      !arg.startsWith(`${LAUNCH_ARGUMENT}=`) &&
      args[at - 1] !== LAUNCH_ARGUMENT,
  );
}
