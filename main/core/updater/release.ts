import { createPublicKey, sign, verify, type KeyObject } from 'node:crypto';
import { valid } from 'semver';
import { isJsonObject } from '../../base/files/json-backup.ts';

/**
 * The folder in each archive. Installed copies look for their update in it, so it must keep its name.
 * It isn't "tarnwick", since the folder with the player's worlds may be called that.
 */
export const RELEASE_FOLDER = 'tarnwick-launcher';

export interface ReleaseFile {
  /** Relative to the feed. */
  url: string;
  /** In hex. */
  sha512: string;
}

/** What a feed tells of a release for one kind of system. */
export interface Release {
  version: string;
  files: ReleaseFile[];
}

/** Returns the name of the file in which a feed describes its release. */
export function releaseFileName(platform: string, arch: string): string {
  return `release-${platform}-${arch}.json`;
}

/** Returns the Ed25519 signature of a release, which is valid only under this file name. */
export function signRelease(fileName: string, release: Release, privateKey: KeyObject): string {
  return sign(null, signedBytes(fileName, release), privateKey).toString('base64');
}

/** Fails unless the maker has signed the release: an intruder on the server can't do that. */
export function readRelease(fileName: string, value: unknown, publicKey: string): Release {
  const release = parseRelease(value);
  const signature = isJsonObject(value) && value.signature;
  const isSigned =
    typeof signature === 'string' &&
    verify(
      null,
      signedBytes(fileName, release),
      readPublicKey(publicKey),
      Buffer.from(signature, 'base64'),
    );
  if (!isSigned) throw new Error(`The signature of version ${release.version} isn't the maker's`);
  return release;
}

/** Returns the public half of a key in one line, as the build settings hold it. */
export function writePublicKey(key: KeyObject): string {
  return createPublicKey(key).export({ type: 'spki', format: 'der' }).toString('base64');
}

function readPublicKey(text: string): KeyObject {
  return createPublicKey({ key: Buffer.from(text, 'base64'), type: 'spki', format: 'der' });
}

/** Includes the file's name, so that one system's release can't pass for another's. */
function signedBytes(fileName: string, { version, files }: Release): Buffer {
  const hashes = files.map(({ url, sha512 }) => [url, sha512]);
  return Buffer.from(JSON.stringify([fileName, version, hashes]));
}

function parseRelease(value: unknown): Release {
  const version = isJsonObject(value) && typeof value.version === 'string' && valid(value.version);
  if (!isJsonObject(value) || !version || !Array.isArray(value.files)) {
    throw new Error('The feed describes no release');
  }
  const files = value.files.filter(
    (file): file is ReleaseFile =>
      isJsonObject(file) && typeof file.url === 'string' && typeof file.sha512 === 'string',
  );
  return { version, files };
}
