/** Starts the program in the tray. */
export const HIDDEN_ARGUMENT = '--hidden';
/** The player wasn't using the launcher when it restarted: its window must not disturb them. */
export const UNWATCHED_ARGUMENT = '--unwatched';
const LAUNCH_ARGUMENT = '--launch-instance';

/** Whether the command line, a shortcut or the jump list can start an instance with this id. */
export function isCommandLineInstanceId(id: string): boolean {
  return /^[A-Za-z0-9_-]{1,128}$/.test(id);
}

export function launchInstanceArg(id: string): string {
  return `${LAUNCH_ARGUMENT}=${id}`;
}

/** The instance that an argument list asks to start: the first one with an acceptable id. */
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
 * Returns the arguments that a restart passes on. The instance to start is left out, and so is
 * whether to hide: each restart decides that anew.
 */
export function argumentsForRelaunch(args: string[]): string[] {
  return args.filter(
    (arg, at) =>
      ![HIDDEN_ARGUMENT, UNWATCHED_ARGUMENT, LAUNCH_ARGUMENT].includes(arg) &&
      !arg.startsWith(`${LAUNCH_ARGUMENT}=`) &&
      args[at - 1] !== LAUNCH_ARGUMENT,
  );
}
