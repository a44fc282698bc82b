import type { AccountType } from '../../../bridge/records/accounts.ts';

/** In English everywhere, like the names of the accounts themselves. */
export function accountTypeLabel(type: AccountType | undefined): string {
  return type === 'microsoft' ? 'Microsoft account' : 'Offline account';
}
