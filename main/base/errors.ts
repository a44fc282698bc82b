import { constants } from 'node:os';

export { errorMessage } from '../../bridge/error-message.ts';

/** The code that Node.js gives when a disk quota is used up: it has no name for EDQUOT. */
const QUOTA_USED_UP = `Unknown system error -${constants.errno.EDQUOT}`;

/** The system's code word of a failure, such as "ENOENT". */
export function errorCode(error: unknown): string | undefined {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  if (code === QUOTA_USED_UP) return 'EDQUOT';
  return typeof code === 'string' ? code : undefined;
}

const DISK_IS_FULL = new Set(['ENOSPC', 'EDQUOT']);

/** Whether something has failed because the disk or the user's quota is full. */
export function isDiskFull(error: unknown): boolean {
  return DISK_IS_FULL.has(errorCode(error) ?? '');
}

/** Why the program can't start, in one line that the player gets to see. */
export class StartError extends Error {
  override name = 'StartError';
}
