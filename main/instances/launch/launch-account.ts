import type { AccountSummary } from '../../../bridge/records/accounts.ts';

/** The account as one launch uses it. */
export interface LaunchAccount extends AccountSummary {
  /** Absent for an offline account. */
  accessToken?: string | undefined;
}
