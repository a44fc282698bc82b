/*
 * Sends one request about a Microsoft account's profile and turns the outcome into either a result
 * code or the appearance the account then has. The request goes out through requestAsAccount, a
 * refusing status is mapped to a code, and a good body is parsed as a profile. When that body
 * holds no profile, a second request reads it afresh. Both bodies pass the same check before the
 * profile is reshaped for the bridge.
 */
import type { ServiceResult, ServiceResultCode } from '../../../bridge/records/service-result.ts';
import type { Appearance } from '../../../bridge/records/skins.ts';
import { createLogger } from '../../base/log.ts';
import { endpointTable } from '../../core/endpoints.ts';
import type { AccountManager } from '../signin/account-manager.ts';
import {
  isProfileAnswer,
  withAddress,
  wornSkin,
  type ProfileAnswer,
} from '../signin/minecraft-profile.ts';
import {
  codeOfStatus,
  requestAsAccount,
  type AccountRequest,
} from '../signin/minecraft-services.ts';
import { isSuccess } from '../signin/service-request.ts';

const log = createLogger('Accounts/Appearance');

export interface ProfileRequest extends AccountRequest {
  /** Codes for statuses that have a special meaning in the answer to this request. */
  refusals?: Partial<Record<number, ServiceResultCode>>;
}

export function readProfileRequest(): AccountRequest {
  return { url: endpointTable.MINECRAFT_PROFILE_URL, label: 'GET /profile' };
}

/** Reads or changes a Microsoft account's profile. Returns the skin and capes it then has. */
export async function runProfileRequest(
  accounts: AccountManager,
  accountId: string,
  { refusals = {}, ...request }: ProfileRequest,
): Promise<ServiceResult<Appearance>> {
  const answer = await requestAsAccount(accounts, accountId, request);
  // A string is a result code given in place of an answer, so there is no status, wait or body to
  // look at.
  if (typeof answer === 'string') return { code: answer };
  const { status, retryAfterMs } = answer;
  // Spread into each result below, so the key retryAfterMs is absent, not undefined, when the
  // answer named no wait.
  const wait = retryAfterMs === undefined ? {} : { retryAfterMs };
  if (!isSuccess(answer)) {
    const code = codeOfStatus(status, refusals);
    log.debug(`${request.label} -> ${status} (${code})`);
    return { code, ...wait };
  }
  // Some changes are answered without the profile.
  const profile = readProfile(answer.body) ?? (await fetchProfile(accounts, accountId));
  // ERROR here means that the request itself succeeded but no profile could be read after it, so a
  // change may already have taken effect.
  return profile
    ? { code: 'SUCCESS', data: toAppearance(profile), ...wait }
    : { code: 'ERROR', ...wait };
}

async function fetchProfile(
  accounts: AccountManager,
  accountId: string,
): Promise<ProfileAnswer | undefined> {
  const answer = await requestAsAccount(accounts, accountId, readProfileRequest());
  return typeof answer !== 'string' && isSuccess(answer) ? readProfile(answer.body) : undefined;
}

/**
 * An empty or broken body makes JSON.parse throw. That ends as undefined, like JSON of another
 * shape, and leads runProfileRequest to ask for the profile.
 */
function readProfile(body: string): ProfileAnswer | undefined {
  try {
    const profile: unknown = JSON.parse(body);
    return isProfileAnswer(profile) ? profile : undefined;
  } catch {
    return undefined;
  }
}

function toAppearance(profile: ProfileAnswer): Appearance {
  const skin = wornSkin(profile);
  const capes = withAddress(profile.capes).map(({ id, url, alias, state }) => ({
    id,
    url,
    alias,
    active: state === 'ACTIVE',
  }));
  return {
    uuid: profile.id,
    username: profile.name,
    ...(skin && { skin }),
    capes,
    activeCapeId: capes.find((cape) => cape.active)?.id ?? null,
  };
}
