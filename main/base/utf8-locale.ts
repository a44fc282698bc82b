import { spawnSync } from 'node:child_process';

/** The program `locale` takes some milliseconds. Each start of the browser and of Java waits for it. */
const PATIENCE_MS = 1000;

/**
 * Adds a UTF-8 locale where there is none. Without it, Java on Linux may not find a file whose path
 * has letters outside ASCII, and a browser whose profile has such a path gets ever slower.
 */
export function withUtf8(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const locale = env.LC_ALL || env.LC_CTYPE || env.LANG || '';
  return /utf-?8/i.test(locale) && !lacksLocale(env) ? env : { ...env, LC_ALL: 'C.UTF-8' };
}

/**
 * Whether a variable such as `LC_TIME` names a locale that isn't installed. A single one is enough
 * for a program to get no locale at all. False where the system has no program to ask.
 */
function lacksLocale(env: NodeJS.ProcessEnv): boolean {
  const { stderr } = spawnSync('locale', {
    env,
    stdio: ['ignore', 'ignore', 'pipe'],
    timeout: PATIENCE_MS,
    killSignal: 'SIGKILL',
  });
  // The complaint comes in the user's language, but always names the variable.
  return stderr?.includes('LC_ALL') ?? false;
}
