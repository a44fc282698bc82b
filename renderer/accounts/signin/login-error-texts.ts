import { errorMessage } from '../../../bridge/error-message.ts';
import type {
  AccountSummary,
  AuthFailureReason,
  LoginResult,
} from '../../../bridge/records/accounts.ts';
import { m, type Message } from '../../messages/messages.ts';

/** What Xbox Live's own error numbers mean. */
const XSTS_ERROR_MESSAGES: Readonly<Record<number, Message>> = {
  0x8015dc03: m.login_error_xbox_banned,
  0x8015dc09: m.login_error_no_xbox_account,
  0x8015dc0b: m.login_error_xbox_country,
  0x8015dc0c: m.login_error_adult_verification,
  0x8015dc0d: m.login_error_adult_verification,
  0x8015dc0e: m.login_error_child_account,
};

const REASON_MESSAGES: Partial<Record<AuthFailureReason, Message>> = {
  service_unavailable: m.login_error_service_unavailable,
  network: m.login_error_network,
  timeout: m.login_error_timeout,
  rate_limited: m.login_error_rate_limited,
  ports_unavailable: m.login_error_ports,
  no_game: m.login_error_no_game,
  no_name: m.login_error_no_name,
  account: m.login_error_account,
  not_configured: m.login_error_not_configured,
  not_saved: m.login_error_not_saved,
  no_keyring: m.login_error_no_keyring,
};

function loginErrorMessage(reason: AuthFailureReason, xErr?: number): string {
  const known = reason === 'account' ? XSTS_ERROR_MESSAGES[xErr ?? 0] : undefined;
  return (known ?? REASON_MESSAGES[reason] ?? m.login_error_generic)();
}

/** For all other requests about accounts. Empty if the back end says nothing. */
export function requestErrorMessage(error: unknown): string {
  // Here only the writing of accounts.json fails with a code.
  const { code } = Object(error) as { code?: unknown };
  return code ? m.login_error_not_saved() : errorMessage(error);
}

export interface LoginOutcome {
  account?: AccountSummary;
  /** Why the login failed, in words for the user. */
  error?: string;
  cancelled: boolean;
}

export function normalizeLoginResult(result: LoginResult): LoginOutcome {
  if (result.ok) return { account: result.account, cancelled: false };
  if (result.reason === 'cancelled') return { cancelled: true };
  return { error: loginErrorMessage(result.reason, result.xErr), cancelled: false };
}
