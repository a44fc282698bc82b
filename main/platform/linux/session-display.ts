/** Environment variables that tell a program where its session's display is. */
const NAMES = ['DISPLAY', 'WAYLAND_DISPLAY', 'XAUTHORITY'] as const;

const MARK = '--session-';

/**
 * Adds arguments that tell the running copy where this session's display is. If that copy was
 * started before a logout, it knows only a display that is gone.
 */
export function withSessionDisplay(args: string[], env: NodeJS.ProcessEnv = process.env): string[] {
  if (!env.DISPLAY && !env.WAYLAND_DISPLAY) return args;
  return [...args, ...NAMES.map((name) => `${MARK}${name}=${env[name] ?? ''}`)];
}

/** Whether the arguments name another display than the one that this copy uses. */
export function namesOtherDisplay(args: string[], env: NodeJS.ProcessEnv = process.env): boolean {
  const own = withSessionDisplay([], env);
  return args.some((arg) => arg.startsWith(MARK) && !own.includes(arg));
}

/** Makes windows and games use the display that the arguments name. Returns the other arguments. */
export function takeSessionDisplay(args: string[], env: NodeJS.ProcessEnv = process.env): string[] {
  for (const name of NAMES) {
    const start = `${MARK}${name}=`;
    const value = args.find((arg) => arg.startsWith(start))?.slice(start.length);
    if (value) env[name] = value;
    else if (value === '') delete env[name];
  }
  return args.filter((arg) => !arg.startsWith(MARK));
}
