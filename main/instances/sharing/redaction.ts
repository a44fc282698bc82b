import { homedir, userInfo } from 'node:os';
import type { AccountSummary } from '../../../bridge/records/accounts.ts';
import { getAccountManager } from '../../accounts/signin/account-manager.ts';
import { createLogger } from '../../base/log.ts';
import { stripUuidDashes } from '../../core/player-uuid.ts';

const log = createLogger('Game/Redaction');

export const REDACTION_TOKENS = {
  osUser: '<REDACTED_OS_USER>',
  home: '<REDACTED_HOME>',
  host: '<REDACTED_HOST>',
  username: '<REDACTED_USERNAME>',
  uuid: '<REDACTED_UUID>',
  token: '<REDACTED_TOKEN>',
} as const;

/** Shorter values would be found everywhere. */
const MIN_LENGTH = 3;

/** The names, ids and tokens of an account that must not be shared. */
export interface RedactionAccount extends Partial<
  Pick<AccountSummary, 'username' | 'uuid' | 'profile'>
> {
  /** Access and refresh tokens. */
  tokens?: (string | null)[];
}

/** Returns all accounts, not only the active one: a log may be from another player's game. */
export function accountSnapshots(): RedactionAccount[] {
  try {
    const accounts = getAccountManager();
    return [
      ...accounts.getAccounts().map((account) => ({
        ...account,
        tokens: [accounts.getAccessToken(account.id), accounts.getRefreshToken(account.id)],
      })),
      ...accounts.sealedNames.map((username) => ({ username })),
    ];
  } catch (error) {
    log.debug('Failed to load the accounts for redaction:', error);
    return [];
  }
}

/**
 * Replaces what identifies the player or gives access to an account. Secrets go first: replacing a
 * name within a secret would leave the rest of the secret readable.
 */
export function redactSensitive(
  text: string,
  accounts: readonly RedactionAccount[],
  machine = thisMachine(),
): string {
  const { token, osUser, home, host, uuid, username } = REDACTION_TOKENS;
  let redacted = text
    .replace(/\(Session ID is [^)\r\n]*\)/gi, `(Session ID is ${token})`)
    .replace(/(--(?:accessToken|proxyPass)["']?[\s,=]+["']?)[^\s"',\]]+/gi, `$1${token}`)
    // Passwords such as -Dhttp.proxyPassword=…, with quotation marks around all of it or only the
    // password. The length of the name is limited, since long lines would take too much time.
    .replace(/(["'])(-D[^\s=]{0,99}password=).*?\1/gi, `$1$2${token}$1`)
    .replace(/(-D[^\s=]{0,99}password=)(?!<REDACTED_)(?:(["']).*?\2|\S+)/gi, `$1${token}`)
    .replace(/:\/\/[^\s/?#:@"]*:[^\s/?#"]*@/g, `://${token}@`)
    .replace(/(\bHostname: ).*/g, `$1${host}`);
  const replace = (
    value: string | null | undefined,
    by: string,
    { patternOf = literally, flags = 'giu' } = {},
  ): void => {
    if (!value || value.length < MIN_LENGTH) return;
    // Placeholders that are already in the text stay whole, even if the player is called "Token".
    const pattern = new RegExp(`(<REDACTED_\\w+>)|${patternOf(value)}`, flags);
    redacted = redacted.replace(pattern, (_found, earlier?: string) => earlier ?? by);
  };
  for (const { tokens = [] } of accounts) {
    for (const value of tokens) replace(value, token, { flags: 'g' });
  }
  const players = accounts.flatMap((account) => [account, account.profile ?? {}]);
  for (const id of new Set(players.flatMap((player) => spellingsOfUuid(player.uuid)))) {
    replace(id, uuid);
  }
  const names = new Set([machine.userName, ...players.map((player) => player.username)]);
  // Longer names first: replacing "Daniel" would leave the last letter of "Daniela".
  for (const name of [...names].sort((a = '', b = '') => b.length - a.length)) {
    replace(name, name === machine.userName ? osUser : username, { patternOf: asName });
  }
  replace(machine.homeFolder, home, { patternOf: inAnyPath });
  return redacted;
}

/** For texts whose only secret is the token of one launch. */
export function withoutToken(text: string, token: string | undefined): string {
  return token ? text.replaceAll(token, REDACTION_TOKENS.token) : text;
}

/** Returns a pattern that finds exactly this text. */
function literally(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
}

/** Returns a pattern that also finds the text in addresses, such as "file:/C:/Users/Ann%20Lee". */
function inAnyPath(text: string): string {
  return text.replace(/[^a-z\d]/giu, (sign) => {
    if (sign === '\\' || sign === '/') return String.raw`(?:[\\/]{1,2}|%5C|%2F)`;
    const encoded = Buffer.from(sign).toString('hex').replace(/../g, '%$&');
    return `(?:${literally(sign)}|${encoded})`;
  });
}

const SHORT_NAME = /^\p{Script=Latin}{1,5}$/u;
/** A name may follow a colour code ("§e"), "\n" or "\u003c" in JSON, or "%5C" in an address. */
const WORD_START = String.raw`(?:(?<=§.|\\[nrt]|\\u[\da-f]{4}|%[\da-f]{2})|(?<!\p{Script=Latin}))`;
/** A name may also be followed by "s-", as in "Tims-MacBook-Pro". */
const WORD_END = String.raw`(?:(?=s-)|(?!\p{Script=Latin}))`;

/** A short name must stand alone: "Tim", for example, is also a part of "Runtime". */
function asName(name: string): string {
  const pattern = inAnyPath(name);
  return SHORT_NAME.test(name) ? WORD_START + pattern + WORD_END : pattern;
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

/** The system may not know the user's name or home folder. Then there is nothing to hide. */
function orNothing(read: () => string): string | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
