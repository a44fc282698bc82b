/**
 * As players look it up: Node.js reads the exit codes of Windows without their sign, and tells
 * 3221225477 for -1073741819. Null, for a process that was killed, stays.
 */
export function signedExitCode(code: number | null): number | null {
  return code === null ? null : code | 0;
}
