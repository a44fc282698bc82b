/**
 * Adds a UTF-8 locale where there is none. Without it, Java on Linux finds no file with a letter that the
 * locale doesn't know, and a browser whose profile lies below such a folder becomes slower and slower.
 */
export function withUtf8(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  // The first that says something counts.
  const locale = env.LC_ALL || env.LC_CTYPE || env.LANG || '';
  return /utf-?8/i.test(locale) ? env : { ...env, LC_ALL: 'C.UTF-8' };
}
