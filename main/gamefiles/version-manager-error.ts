import type { VersionManagerErrorCode } from '../../bridge/records/instances.ts';

/** A failure around versions, instances and their installation, with a code that pages know. */
export class VersionManagerError extends Error {
  override name = 'VersionManagerError';
  readonly code: VersionManagerErrorCode;

  constructor(code: VersionManagerErrorCode, message: string, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause });
    this.code = code;
  }
}

export function noVersionSource(gameType: string): VersionManagerError {
  return new VersionManagerError(
    'MANIFEST_FETCH_FAILED',
    `No manifest source for game type: ${gameType}`,
  );
}
