/*
 * Turns whatever a launch step throws into a message, a code and details for the player. Steps
 * that know what is wrong throw a GameRunnerError, which passes through unchanged. Other errors
 * are matched by their system codes against a table, with LAUNCH_FAILED as the last resort.
 */
import type { LaunchErrorCode } from '../../../bridge/records/game.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { InstallError } from '../../gamefiles/downloads/install-failure.ts';

/** A launch that can't go on, with a message for the player. */
export class GameRunnerError extends Error {
  override name = 'GameRunnerError';
  readonly code: LaunchErrorCode;
  readonly details: string | undefined;

  constructor(code: LaunchErrorCode, message: string, details?: string) {
    super(message);
    this.code = code;
    this.details = details;
  }
}

export interface LaunchFailure {
  message: string;
  code?: LaunchErrorCode;
  /** The text of the underlying error, or what the message is about, such as the names of files. */
  details?: string;
}

const MESSAGES = {
  LAUNCH_BLOCKED: 'Your system refused to start the game. Restart the launcher and try again.',
  LAUNCH_FILES_BROKEN:
    'Some files the game needs are missing or damaged. Repair the instance, then try again.',
  LAUNCH_NO_SPACE:
    'There is not enough free disk space to start the game. Free up some space and try again.',
  LAUNCH_RESOURCES:
    'Your system ran out of resources to start the game. Close some programs and try again.',
  LAUNCH_FAILED: 'The game could not be started. Restart the launcher and try again.',
} as const;

/**
 * The sets must not overlap, since the lookup takes the first one that holds a code. LAUNCH_FAILED
 * has no set because it stands for codes found in none.
 */
const SYSTEM_CODES: Partial<Record<keyof typeof MESSAGES, readonly string[]>> = {
  LAUNCH_BLOCKED: ['EPERM', 'EACCES', 'EBUSY', 'ETXTBSY', 'EROFS'],
  LAUNCH_FILES_BROKEN: [
    'ENOENT',
    'ENOEXEC',
    'EFTYPE',
    'EISDIR',
    'UNKNOWN',
    // The launcher's own code, for an archive that can't be unpacked.
    'NATIVE_EXTRACTION_FAILED',
  ],
  LAUNCH_NO_SPACE: ['ENOSPC', 'EDQUOT', 'EFBIG'],
  LAUNCH_RESOURCES: ['ENOMEM', 'EAGAIN', 'EMFILE', 'ENFILE'],
};

export function describeLaunchError(error: unknown): LaunchFailure {
  if (error instanceof GameRunnerError) {
    const { message, code, details } = error;
    return { message, code, ...(details && { details }) };
  }
  if (error instanceof InstallError && error.failure.reason === 'folder_unreadable') {
    return { message: error.message, code: 'FOLDER_UNREADABLE', details: error.failure.detail };
  }
  const details = errorMessage(error);
  const systemCode = errorCode(error);
  // An error without a code that was thrown with a text of its own is shown as it is, and the
  // result then has no code.
  if (systemCode === undefined && !isProgrammingError(error) && details !== '') {
    return { message: details };
  }
  // The error of a step may have a more telling cause, such as a full disk.
  const cause = error instanceof Error ? errorCode(error.cause) : undefined;
  // The cause goes first: NATIVE_EXTRACTION_FAILED caused by ENOSPC gives LAUNCH_NO_SPACE, not
  // LAUNCH_FILES_BROKEN. If the cause has no known code, the error's own code decides.
  const code = launchCodeOf(cause) ?? launchCodeOf(systemCode) ?? 'LAUNCH_FAILED';
  return { message: MESSAGES[code], code, ...(details && { details }) };
}

function launchCodeOf(systemCode = ''): keyof typeof MESSAGES | undefined {
  const sets = Object.entries(SYSTEM_CODES) as [keyof typeof MESSAGES, readonly string[]][];
  return sets.find(([, codes]) => codes.includes(systemCode))?.[0];
}

/**
 * Texts of such errors mean nothing to a player, so they only appear as details below a general
 * message. Thrown values that are no Error count too.
 */
function isProgrammingError(error: unknown): boolean {
  return (
    !(error instanceof Error) ||
    error instanceof TypeError ||
    error instanceof RangeError ||
    error instanceof ReferenceError
  );
}
