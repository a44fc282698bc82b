import type { AccountType } from '../../../bridge/records/accounts.ts';

/** Returns the name of the type, which is English in every language. */
export function accountTypeLabel(type: AccountType | undefined): string {
  return type === 'microsoft' ? 'Microsoft account' : 'Offline account';
}
