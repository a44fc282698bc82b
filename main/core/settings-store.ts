import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { defaultSettings } from '../../bridge/default-settings.ts';
import type { AppSettings, SettingsChange } from '../../bridge/records/settings.ts';
import { errorMessage } from '../base/errors.ts';
import {
  backupPath,
  forgetFormerContent,
  isJsonObject,
  readJsonWithBackup,
  writeJsonWithBackup,
} from '../base/files/json-backup.ts';
import { createLogger } from '../base/log.ts';
import { platformInfo, type PlatformName } from '../base/platform-info.ts';
import { SealedText } from './sealed-text.ts';
import { changedFlags, settingsFromFile } from './settings-values.ts';
import type { TokenCipher } from './token-cipher.ts';

const log = createLogger('Settings');

/** From a failed save to the next attempt: the user may have made room on the disk by then. */
const RETRY_MS = 10_000;

export type SettingsListener = (change: SettingsChange) => void;

/** The settings file and the one live record made from it. */
export class SettingsStore {
  /** The live settings. Code that changes a value here must call `save` afterwards. */
  readonly values: AppSettings;
  /** The keys that the file had when it was loaded, before missing settings got their defaults. */
  readonly storedKeys: ReadonlySet<string>;

  readonly #file: string;
  readonly #curseforgeApiKey: SealedText;
  readonly #listeners = new Set<SettingsListener>();
  #analyticsClientId: string | undefined;
  #nextAttempt: ReturnType<typeof setTimeout> | undefined;

  constructor(options: { file: string; cipher: () => TokenCipher; platform?: PlatformName }) {
    this.#file = options.file;
    const stored = this.#load();
    const { clientId, encryptedCurseforgeApiKey, ...settings } = stored ?? {};
    this.storedKeys = new Set(Object.keys(settings));
    if (typeof clientId === 'string' && clientId !== '') this.#analyticsClientId = clientId;
    this.#curseforgeApiKey = new SealedText(
      'CurseForge API key',
      options.cipher,
      typeof encryptedCurseforgeApiKey === 'string' ? encryptedCurseforgeApiKey : undefined,
    );

    const defaults = defaultSettings(options.platform ?? platformInfo.platform);
    this.values = stored ? settingsFromFile(settings, defaults) : defaults;
    this.#sealCurseforgeApiKey();
  }

  /**
   * Returns whether the file was written. If not, the change stays in `values`, and saving is tried
   * again and again.
   */
  save(): boolean {
    const isRetry = this.#nextAttempt !== undefined;
    clearTimeout(this.#nextAttempt);
    this.#nextAttempt = undefined;
    try {
      writeJsonWithBackup(this.#file, {
        ...this.values,
        curseforgeApiKey: undefined,
        encryptedCurseforgeApiKey: this.#curseforgeApiKey.sealed,
        clientId: this.#analyticsClientId,
      });
      return true;
    } catch (error) {
      log[isRetry ? 'debug' : 'warn']('Failed to save settings:', errorMessage(error));
      this.#nextAttempt = setTimeout(() => this.save(), RETRY_MS).unref();
      return false;
    }
  }

  /** Merges a change that a page asks for, and saves it. Returns whether the file was written. */
  change({ defaultOptions, featureFlags, ...others }: SettingsChange): boolean {
    const { values } = this;
    Object.assign(values, others);
    if (defaultOptions) values.defaultOptions = { ...values.defaultOptions, ...defaultOptions };
    if (featureFlags) values.featureFlags = changedFlags(values.featureFlags, featureFlags);
    return this.save();
  }

  onChange(listener: SettingsListener): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  announce(change: SettingsChange): void {
    for (const listener of this.#listeners) {
      try {
        listener(change);
      } catch (error) {
        log.debug('Settings change listener failed', error);
      }
    }
  }

  /** The lasting id that goes along with usage data, made on first use. */
  getAnalyticsClientId(): string {
    if (!this.#analyticsClientId) {
      this.#analyticsClientId = randomUUID();
      this.save();
    }
    return this.#analyticsClientId;
  }

  adoptAnalyticsClientId(id: string): void {
    if (this.#analyticsClientId || id === '') return;
    this.#analyticsClientId = id;
    this.save();
  }

  /** Encrypts a CurseForge key that an earlier version stored as plain text, in the backup too. */
  removeClearSecrets(): void {
    const isClear = (file: string): boolean =>
      existsSync(file) && /"curseforgeApiKey"\s*:\s*"[^"]/.test(readFileSync(file, 'utf8'));
    if (![this.#file, backupPath(this.#file)].some(isClear)) return;
    this.save();
    forgetFormerContent(this.#file);
  }

  #load(): Record<string, unknown> | undefined {
    const name = path.basename(this.#file);
    try {
      const result = readJsonWithBackup(this.#file, isJsonObject);
      if (result?.source === 'backup') {
        log.warn(`${name} was ${result.liveState}; restored from .bak backup`);
      }
      if (!result && existsSync(this.#file)) {
        log.error(`${name} was unreadable and no usable backup existed; using defaults`);
      }
      return result?.data;
    } catch (error) {
      log.warn('Failed to load settings, using defaults:', errorMessage(error));
      return undefined;
    }
  }

  /** Lets code use the key in `values` as plain text, while the file gets it encrypted. */
  #sealCurseforgeApiKey(): void {
    const key = this.#curseforgeApiKey;
    const { curseforgeApiKey: stored } = this.values;
    if (stored) key.clear = stored;
    Object.defineProperty(this.values, 'curseforgeApiKey', {
      enumerable: true,
      get: () => key.clear,
      set: (text: unknown) => {
        key.clear = typeof text === 'string' ? text : '';
      },
    });
  }
}
