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

/** What names a player, and opens the account. */
export interface RedactionAccount extends Partial<
  Pick<AccountSummary, 'username' | 'uuid' | 'profile'>
> {
  /** Access and refresh tokens. */
  tokens?: (string | null)[];
}

/** Of all who signed in here: the log may be of a game that another one has played. */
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
 * Takes out of a text what tells who the player is or opens an account. Secrets go first: a name
 * that happens to be part of one would otherwise leave the rest of it readable.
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
    // Such as -Dhttp.proxyPassword, with quotation marks around all of it or only the password. A
    // name without a limit would be looked for to the end of each long line, again and again.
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
    // What was put in before stays whole, even when the player is called "Token".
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
  // The longer first: Daniel must not leave half of Daniela.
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

/** As a pattern that finds only the text itself. */
function literally(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
}

/** As a pattern that also finds how Java writes paths as addresses: "file:/C:/Users/Ann%20Lee". */
function inAnyPath(text: string): string {
  return text.replace(/[^a-z\d]/giu, (sign) => {
    if (sign === '\\' || sign === '/') return String.raw`(?:[\\/]{1,2}|%5C|%2F)`;
    const encoded = Buffer.from(sign).toString('hex').replace(/../g, '%$&');
    return `(?:${literally(sign)}|${encoded})`;
  });
}

const SHORT_NAME = /^\p{Script=Latin}{1,5}$/u;
/** Also behind a colour code such as "§e", "\n" or "\u003c" in JSON, or "%5C" in an address. */
const WORD_START = String.raw`(?:(?<=§.|\\[nrt]|\\u[\da-f]{4}|%[\da-f]{2})|(?<!\p{Script=Latin}))`;
/** Also in "Tims-MacBook-Pro". */
const WORD_END = String.raw`(?:(?=s-)|(?!\p{Script=Latin}))`;

/** A short name must stand alone: there is a "Runtime" in the logs of every Tim. */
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

/** Some systems don't know the user that they run; then there is nothing to hide. */
function orNothing(read: () => string): string | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
