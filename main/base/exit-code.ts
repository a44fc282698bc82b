/**
 * An exit code as a signed number, which players can look up: on Windows, Node.js gives 3221225477 for
 * -1073741819. Null, which stands for a killed process, stays null.
 */
export function signedExitCode(code: number | null): number | null {
  return code === null ? null : code | 0;
}
