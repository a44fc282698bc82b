import { createPublicKey, sign, verify, type KeyObject } from 'node:crypto';
import { valid } from 'semver';
import { isJsonObject } from '../../base/files/json-backup.ts';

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

/** The name under which a feed has the description of its release. */
export function releaseFileName(platform: string, arch: string): string {
  return `release-${platform}-${arch}.json`;
}

/** The Ed25519 signature of the release that a feed has under this name. */
export function signRelease(fileName: string, release: Release, privateKey: KeyObject): string {
  return sign(null, signedBytes(fileName, release), privateKey).toString('base64');
}

/** Fails unless the maker has signed it: whoever gets hold of the server can write all the rest. */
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

/** As the build settings have it: one line. */
export function writePublicKey(key: KeyObject): string {
  return createPublicKey(key).export({ type: 'spki', format: 'der' }).toString('base64');
}

function readPublicKey(text: string): KeyObject {
  return createPublicKey({ key: Buffer.from(text, 'base64'), type: 'spki', format: 'der' });
}

/** With the name of the file, so that one system's release can't pass for another's. */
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
