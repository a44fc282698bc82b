import { errorCode } from './errors.ts';

/** Whether a process with this id runs. A negative id asks for the group that the process leads. */
export function isThere(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    // The process runs, but belongs to another user.
    return errorCode(error) === 'EPERM';
  }
}
