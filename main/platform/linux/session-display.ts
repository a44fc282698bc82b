/** How programs reach the display of the session that they were started in. */
const NAMES = ['DISPLAY', 'WAYLAND_DISPLAY', 'XAUTHORITY'] as const;

const MARK = '--session-';

/** For a copy of the program that may have outlived its own session in the tray. */
export function withSessionDisplay(args: string[], env: NodeJS.ProcessEnv = process.env): string[] {
  if (!env.DISPLAY && !env.WAYLAND_DISPLAY) return args;
  return [...args, ...NAMES.map((name) => `${MARK}${name}=${env[name] ?? ''}`)];
}

/** Windows and games open there from now on. Answers the arguments that are left. */
export function takeSessionDisplay(args: string[], env: NodeJS.ProcessEnv = process.env): string[] {
  for (const name of NAMES) {
    const start = `${MARK}${name}=`;
    const value = args.find((arg) => arg.startsWith(start))?.slice(start.length);
    if (value) env[name] = value;
    else if (value === '') delete env[name];
  }
  return args.filter((arg) => !arg.startsWith(MARK));
}
