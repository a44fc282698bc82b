import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import type { UpdateChannel } from '../../../bridge/records/updater.ts';
import { decryptText, encryptText } from '../../base/encryption.ts';
import { writeBytesAtomic } from '../../base/files/atomic.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';
import { BUILD_CHANNEL, isUpdateChannel } from './channels.ts';

const log = createLogger('Updater/State');

/** What the updater remembers. Times are milliseconds since 1970; `lastStartedAt` is 0 at first. */
export interface UpdaterState {
  /** The first run of this copy. */
  installedAt: number;
  /** When a manifest last arrived. Until one has, this is `installedAt`. */
  lastVerifiedAt: number;
  lastStartedAt: number;
  lastKnownLatestVersion: string;
  lastKnownMinimumSupportedVersion: string;
  lastInstallAttemptVersion: string;
  installAttemptCount: number;
  /** Installed by a restart that nobody asked for: the next run's window then takes no focus. */
  unattendedRestartVersion: string;
  hasEverVerified: boolean;
  channel: UpdateChannel;
}

const MAGIC = Buffer.from('TWUS');
const FORMAT = 1;
/** Magic, format, then the initialisation vector and the tag of the encryption. */
const HEADER_BYTES = 33;
const ROLLBACK_MS = 24 * 60 * 60 * 1000;

export interface UpdaterStateOptions {
  file: string;
  /** Plain JSON of earlier versions. */
  legacyFile: string;
  /** Keeps players from editing the file. All builds must use the same pass phrase. */
  passPhrase: string;
  now: () => number;
}

export class UpdaterStateFile {
  readonly #options: UpdaterStateOptions;
  readonly #key: Buffer;

  constructor(options: UpdaterStateOptions) {
    this.#options = options;
    this.#key = createHash('sha256').update(options.passPhrase).digest();
  }

  /** Never fails: if the file can't be read, the launcher counts as newly installed. */
  load(): UpdaterState {
    const { file, legacyFile } = this.#options;
    try {
      if (existsSync(file)) return this.#complete(this.#decode(readFileSync(file)));
      if (existsSync(legacyFile)) {
        log.info('Migrating updater state from JSON');
        const state = this.#complete(JSON.parse(readFileSync(legacyFile, 'utf8')));
        this.save(state);
        return state;
      }
    } catch (error) {
      log.warn('Failed to load updater state, using defaults:', error);
    }
    const state = this.#defaults();
    this.save(state);
    return state;
  }

  /** A failure is only logged; the next save tries again. */
  save(state: UpdaterState): void {
    try {
      const head = Buffer.concat([MAGIC, Buffer.from([FORMAT])]);
      const content = encryptText(JSON.stringify(state), this.#key);
      writeBytesAtomic(this.#options.file, Buffer.concat([head, content]));
    } catch (error) {
      log.warn('Failed to save updater state:', error);
    }
  }

  /** Notes that a manifest has arrived. */
  recordVerification(state: UpdaterState): void {
    const now = this.#options.now();
    const { lastVerifiedAt } = state;
    if (now < lastVerifiedAt - ROLLBACK_MS) {
      log.warn(
        `Clock rolled back (${lastVerifiedAt} -> ${now}); refusing to decrease lastVerifiedAt`,
      );
    }
    state.lastVerifiedAt = Math.max(lastVerifiedAt, now);
    // Set even if the clock was rolled back: otherwise the launcher would stay locked.
    state.hasEverVerified = true;
    this.save(state);
  }

  #decode(bytes: Buffer): unknown {
    if (bytes.length < HEADER_BYTES || !bytes.subarray(0, MAGIC.length).equals(MAGIC)) {
      throw new Error('Not an updater state file');
    }
    const format = bytes[MAGIC.length];
    if (format !== FORMAT) throw new Error(`Unsupported updater state format ${format}`);
    return JSON.parse(decryptText(bytes.subarray(MAGIC.length + 1), this.#key));
  }

  #complete(stored: unknown): UpdaterState {
    if (!isJsonObject(stored)) throw new Error('The state is no record');
    const state = this.#defaults();
    for (const [name, usual] of Object.entries(state)) {
      const value = stored[name];
      const isTime = typeof usual === 'number' && Number.isFinite(value) && Number(value) >= 0;
      const isSame = typeof usual !== 'number' && typeof value === typeof usual;
      if (isTime || isSame) Object.assign(state, { [name]: value });
    }
    if (typeof stored.hasEverVerified !== 'boolean') {
      state.hasEverVerified = state.lastKnownLatestVersion !== '';
    }
    if (state.channel === 'nightly') {
      log.warn('Resetting illegitimate nightly channel pin on a stable build');
    }
    if (!isUpdateChannel(state.channel) || state.channel === 'nightly') {
      state.channel = BUILD_CHANNEL;
    }
    return state;
  }

  #defaults(): UpdaterState {
    const now = this.#options.now();
    return {
      installedAt: now,
      lastVerifiedAt: now,
      lastStartedAt: 0,
      lastKnownLatestVersion: '',
      lastKnownMinimumSupportedVersion: '',
      lastInstallAttemptVersion: '',
      installAttemptCount: 0,
      unattendedRestartVersion: '',
      hasEverVerified: false,
      channel: BUILD_CHANNEL,
    };
  }
}
