import { homedir, userInfo } from 'node:os';
import type { AccountSummary } from '../../../bridge/records/accounts.ts';
import { getAccountManager } from '../../accounts/signin/account-manager.ts';
import { createLogger } from '../../base/log.ts';
import { stripUuidDashes } from '../../core/player-uuid.ts';

const log = createLogger('Game/Redaction');

export const REDACTION_TOKENS = {
  osUser: '<REDACTED_OS_USER>',
  home: '<REDACTED_HOME>',
  username: '<REDACTED_USERNAME>',
  uuid: '<REDACTED_UUID>',
  token: '<REDACTED_TOKEN>',
} as const;

/** Shorter values would be found everywhere. */
const MIN_LENGTH = 3;

/** The player who plays now, with the secrets of everybody who signed in here. */
export interface RedactionAccount extends Partial<
  Pick<AccountSummary, 'username' | 'uuid' | 'profile'>
> {
  /** Access and refresh tokens of all accounts. */
  tokens: string[];
}

export function activeAccountSnapshot(): RedactionAccount | undefined {
  try {
    const accounts = getAccountManager();
    const tokens = accounts
      .getAccounts()
      .flatMap(({ id }) => [accounts.getAccessToken(id), accounts.getRefreshToken(id)])
      .filter((token) => token !== null);
    return { ...accounts.getActiveAccount(), tokens };
  } catch (error) {
    log.debug('Failed to load active account for redaction:', error);
    return undefined;
  }
}

/**
 * Takes out of a text what tells who the player is or opens their account. Secrets go first: a
 * name that happens to be part of one would otherwise leave the rest of it readable.
 */
export function redactSensitive(
  text: string,
  account: RedactionAccount | undefined,
  machine = thisMachine(),
): string {
  const { token, osUser, home, uuid, username } = REDACTION_TOKENS;
  let redacted = text
    .replace(/\(Session ID is [^)\r\n]*\)/gi, `(Session ID is ${token})`)
    .replace(/(--accessToken["']?[\s,=]+["']?)[^\s"',\]]+/gi, `$1${token}`);
  const replace = (
    values: readonly (string | undefined)[],
    by: string,
    flags = 'g',
    patternOf = literally,
  ): void => {
    const known = values.filter((value) => value && value.length >= MIN_LENGTH) as string[];
    if (known.length === 0) return;
    // What was put in before stays whole, even when the player is called "Token".
    const pattern = new RegExp(`(<REDACTED_\\w+>)|${known.map(patternOf).join('|')}`, flags);
    redacted = redacted.replace(pattern, (_found, earlier?: string) => earlier ?? by);
  };
  replace(account?.tokens ?? [], token);
  replace([machine.userName], osUser, 'giu', asName);
  replace([machine.homeFolder], home);
  replace([account?.uuid, account?.profile?.uuid].flatMap(spellingsOfUuid), uuid, 'gi');
  replace([account?.username, account?.profile?.username], username, 'giu', asName);
  return redacted;
}

/** For what holds no other secret than that of one launch. */
export function withoutToken(text: string, token: string | undefined): string {
  return token ? text.replaceAll(token, REDACTION_TOKENS.token) : text;
}

/** As a pattern that finds only the text itself. */
function literally(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
}

const SHORT_NAME = /^\p{Script=Latin}{1,5}$/u;
/** Also behind a colour code such as "§e", "\n" or "\u003c" in JSON, or "%5C" in an address. */
const WORD_START = String.raw`(?:(?<=§.|\\[nrt]|\\u[\da-f]{4}|%[\da-f]{2})|(?<!\p{Script=Latin}))`;
const WORD_END = String.raw`(?!\p{Script=Latin})`;

/** The same, but a short name must stand alone: there is a "Runtime" in the logs of every Tim. */
function asName(name: string): string {
  return SHORT_NAME.test(name) ? WORD_START + name + WORD_END : literally(name);
}

/** With dashes and without: logs have both. */
function spellingsOfUuid(uuid: string | undefined): string[] {
  if (!uuid) return [];
  const plain = stripUuidDashes(uuid);
  const dashed = plain.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');
  return [uuid, plain, dashed];
}

interface Machine {
  userName?: string | undefined;
  homeFolder?: string | undefined;
}

function thisMachine(): Machine {
  return { userName: orNothing(() => userInfo().username), homeFolder: orNothing(homedir) };
}

/** Some systems don't know the user that they run; then there is nothing to hide. */
function orNothing(read: () => string): string | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
