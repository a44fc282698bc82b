import { errorCode } from './errors.ts';

/** Whether there is a process with an id, or with a negative one the group that it leads. */
export function isThere(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    // It belongs to somebody else.
    return errorCode(error) === 'EPERM';
  }
}
