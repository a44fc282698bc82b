import { createPrivateKey, type KeyObject } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { errorMessage } from '../../main/base/errors.ts';
import { writePublicKey } from '../../main/core/updater/release.ts';

/**
 * Returns the private key that signs releases. Fails, and says what to do, if `knownKey` isn't its
 * public half: installed copies would refuse a release that this key signs.
 */
export function readSigningKey(file: string | undefined, knownKey: string): KeyObject {
  if (!file) {
    throw new Error(
      'TARNWICK_SIGNING_KEY must name the file with the key that signs releases. RELEASING.md tells how to make one.',
    );
  }
  const key = readPrivateKey(file);
  const publicKey = writePublicKey(key);
  if (knownKey === '') {
    throw new Error(
      `The program must know the key that signs its releases. Add to build-settings.json:\n  "releaseKey": "${publicKey}"`,
    );
  }
  if (knownKey !== publicKey) {
    throw new Error(
      `${file} holds another key than the "releaseKey" of build-settings.json, by which installed copies know a release.`,
    );
  }
  return key;
}

function readPrivateKey(file: string): KeyObject {
  let key: KeyObject;
  try {
    key = createPrivateKey(readFileSync(file));
  } catch (error) {
    throw new Error(`The key that signs releases can't be read: ${errorMessage(error)}`, {
      cause: error,
    });
  }
  if (key.asymmetricKeyType !== 'ed25519') throw new Error(`${file} holds no Ed25519 key`);
  return key;
}
