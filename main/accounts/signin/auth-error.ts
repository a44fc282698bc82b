import type { AuthFailureReason } from '../../../bridge/records/accounts.ts';

/** Why an account could not be signed in, refreshed or created. */
export class AuthError extends Error {
  override name = 'AuthError';
  readonly reason: AuthFailureReason;
  /** The Xbox error number; only with the reason "account". */
  readonly code?: number;
  /** The HTTP status, when a service refused the request. */
  readonly status?: number;
  /** Whether the Microsoft session has ended for good, so that only a new sign-in helps. */
  readonly isSessionOver?: boolean;

  constructor(
    message: string,
    reason: AuthFailureReason = 'unknown',
    details: Partial<Pick<AuthError, 'code' | 'status' | 'isSessionOver'>> = {},
  ) {
    super(message);
    this.reason = reason;
    Object.assign(this, details);
  }
}

/** The published error numbers of Xbox Live. */
const XSTS_ERROR_MESSAGES: Record<number, string> = {
  2148916227: 'This account is banned from Xbox.',
  2148916233: 'This account does not have an Xbox account. Please create one first.',
  2148916235: 'Xbox Live is not available in your country.',
  2148916236: 'Adult verification required (South Korea).',
  2148916237: 'Adult verification required (South Korea).',
  2148916238: 'This is a child account and must be added to a Family.',
};

export function xstsErrorMessage(code: number): string {
  return XSTS_ERROR_MESSAGES[code] ?? `XSTS error: ${code}`;
}
