/*
 * Saves and reads a JSON record, with a backup, of which third-party build a runtime is; a reader
 * gets null both when there is no record and when `isMetadata` turns it down.
 */
import type { ThirdPartyJavaProvider } from '../../../bridge/records/java.ts';
import {
  isJsonObject,
  readJsonWithBackup,
  writeJsonWithBackup,
} from '../../base/files/json-backup.ts';

/** Where a third-party runtime came from. */
export interface JavaProviderMetadata {
  provider: ThirdPartyJavaProvider;
  majorVersion: number;
  javaVersion: string;
  packageFilename: string;
  directDownloadUri: string;
  checksum: string;
  /** ISO 8601. */
  installedAt: string;
}

/** Null for runtimes of the game vendor, which have no such record. */
export function readProviderMetadata(file: string): JavaProviderMetadata | null {
  return readJsonWithBackup(file, isMetadata)?.data ?? null;
}

export function writeProviderMetadata(file: string, metadata: JavaProviderMetadata): void {
  writeJsonWithBackup(file, metadata);
}

/**
 * Requires a known provider, a version and a major version. The other fields aren't looked at, so
 * the type promises more about them than was tested.
 */
function isMetadata(value: unknown): value is JavaProviderMetadata {
  return (
    isJsonObject(value) &&
    (value.provider === 'temurin' || value.provider === 'zulu') &&
    typeof value.javaVersion === 'string' &&
    typeof value.majorVersion === 'number'
  );
}
