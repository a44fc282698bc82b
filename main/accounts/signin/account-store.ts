import { existsSync } from 'node:fs';
import { errorMessage } from '../../base/errors.ts';
import {
  forgetFormerContent,
  readJsonWithBackup,
  writeJsonWithBackup,
} from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';
import type { TokenCipher } from '../../core/token-cipher.ts';
import type { Account } from './account.ts';
import { AuthError } from './auth-error.ts';

const log = createLogger('Accounts/Store');

/** Only the user may read the file, its backup and its temporary file. */
const FILE_MODE = 0o600;

export interface AccountList {
  accounts: Account[];
  activeAccountId: string | null;
}

/** An account as accounts.json holds it. */
interface StoredAccount extends Omit<Account, 'accessToken' | 'refreshToken'> {
  encryptedAccessToken?: string;
  encryptedRefreshToken?: string;
}

interface AccountsFile {
  accounts: StoredAccount[];
  activeAccountId: string | null;
}

/** Keeps the accounts across runs, with every token encrypted. */
export class AccountStore {
  readonly #file: string;
  readonly #cipher: TokenCipher;
  /** Accounts whose tokens can't be decrypted now. At a later start the right keyring may be there. */
  #sealed: StoredAccount[] = [];

  constructor(file: string, cipher: TokenCipher) {
    this.#file = file;
    this.#cipher = cipher;
  }

  describeCipher(): string {
    return this.#cipher.describe();
  }

  /** The players whose accounts can't be decrypted now. */
  get sealedNames(): string[] {
    return this.#sealed.map(({ username }) => username);
  }

  /** Accounts that can't be used now are left out; the file itself stays as it is. */
  load(): AccountList {
    this.#sealed = [];
    const read = readJsonWithBackup(this.#file, isAccountsFile);
    if (!read) {
      if (existsSync(this.#file)) {
        log.error('accounts.json was unreadable and no usable backup existed; treating as empty');
      }
      return { accounts: [], activeAccountId: null };
    }
    if (read.source === 'backup') {
      log.warn(`accounts.json was ${read.liveState}; restored from .bak backup`);
    }
    const stored = read.data.accounts;
    const accounts = stored.flatMap((account) => this.#read(account) ?? []);
    log.info(
      `Loaded ${accounts.length} account(s) from accounts.json (${stored.length - accounts.length} dropped)`,
    );
    return { accounts, activeAccountId: keptActiveId(read.data.activeAccountId, accounts) };
  }

  /**
   * Accounts that could not be read are kept as they were, unless their player has signed in anew.
   * Fails, with nothing written, when a token can't be encrypted.
   */
  save({ accounts, activeAccountId }: AccountList): void {
    const sealed = this.#sealed.filter(
      ({ type, uuid }) => !accounts.some((known) => known.type === type && known.uuid === uuid),
    );
    const file: AccountsFile = {
      accounts: [...accounts.map((account) => this.#toStored(account)), ...sealed],
      activeAccountId,
    };
    writeJsonWithBackup(this.#file, file, { mode: FILE_MODE });
    this.#sealed = sealed;
  }

  /** Saves after a sign-out: the removed account must not stay in the backup either. */
  saveWithoutFormer(list: AccountList): void {
    this.save(list);
    try {
      forgetFormerContent(this.#file);
    } catch (error) {
      // The list itself is stored, and the next save replaces the backup.
      log.warn('Failed to clear the backup of accounts.json:', errorMessage(error));
    }
  }

  #read(stored: StoredAccount): Account | undefined {
    const name = `${stored?.id} (${stored?.type}, ${stored?.username})`;
    if (!stored?.uuid) {
      log.warn(`Account ${name} has no uuid; logging it out`);
      return undefined;
    }
    const { encryptedAccessToken, encryptedRefreshToken, ...account } = stored;
    try {
      return {
        ...account,
        ...(encryptedAccessToken && { accessToken: this.#cipher.decrypt(encryptedAccessToken) }),
        ...(encryptedRefreshToken && { refreshToken: this.#cipher.decrypt(encryptedRefreshToken) }),
      };
    } catch (error) {
      log.error(
        `Failed to decrypt tokens for account ${name}; dropping account:`,
        errorMessage(error),
      );
      this.#sealed.push(stored);
      return undefined;
    }
  }

  #toStored(account: Account): StoredAccount {
    const { id, type, username, uuid, expiresAt, msaExpiresAt, lastRefreshAt, profile } = account;
    return {
      id,
      type,
      username,
      uuid,
      encryptedAccessToken: this.#encrypt(account, 'accessToken'),
      encryptedRefreshToken: this.#encrypt(account, 'refreshToken'),
      expiresAt,
      msaExpiresAt,
      lastRefreshAt,
      profile,
    };
  }

  #encrypt(account: Account, field: 'accessToken' | 'refreshToken'): string | undefined {
    const token = account[field];
    if (!token) return undefined;
    try {
      return this.#cipher.encrypt(token);
    } catch (error) {
      log.error(`Failed to encrypt ${field} for account ${account.id}`);
      throw new AuthError(errorMessage(error), 'no_keyring');
    }
  }
}

function isAccountsFile(value: unknown): value is AccountsFile {
  return Array.isArray((value as AccountsFile | null)?.accounts);
}

function keptActiveId(id: string | null | undefined, accounts: Account[]): string | null {
  if (!id) return null;
  if (accounts.some((account) => account.id === id)) return id;
  log.warn(`Active account ${id} was dropped during load; clearing active selection`);
  return null;
}
