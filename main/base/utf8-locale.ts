/**
 * Adds a UTF-8 locale where there is none. Without it, Java on Linux may not find a file whose path
 * has letters outside ASCII, and a browser whose profile has such a path gets ever slower.
 */
export function withUtf8(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const locale = env.LC_ALL || env.LC_CTYPE || env.LANG || '';
  return /utf-?8/i.test(locale) ? env : { ...env, LC_ALL: 'C.UTF-8' };
}
