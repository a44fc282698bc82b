/*
 * Builds a self-signed X.509 certificate by hand, because `node:crypto` makes keys and signatures
 * but no certificates. Small helpers wrap bytes in DER, from the inside out; the finished content
 * is signed, and content, algorithm and signature are wrapped once more and written as PEM.
 */
import { generateKeyPairSync, sign } from 'node:crypto';

const TAG = { bits: 3, octets: 4, oid: 6, utf8: 12, time: 23, sequence: 0x30, set: 0x31 };
const VERSION_3 = Buffer.from('a003020102', 'hex');
const ECDSA_WITH_SHA256 = Buffer.from('300a06082a8648ce3d040302', 'hex');
const COMMON_NAME = Buffer.from('550403', 'hex');
const BASIC_CONSTRAINTS = Buffer.from('551d13', 'hex');
const ALTERNATIVE_NAME = Buffer.from('551d11', 'hex');

export interface Certificate {
  key: string;
  cert: string;
}

/**
 * Makes a certificate for the stand-in that serves pictures: pages load pictures only over https.
 * `NODE_EXTRA_CA_CERTS` makes a program trust the certificate. Each call creates a new key, so that
 * no file holds one: whoever has the key can pose as any server to such a program.
 */
export function makeLoopbackCertificate(now = Date.now()): Certificate {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const oid = (bytes: Buffer) => der(TAG.oid, bytes);
  const text = der(TAG.utf8, Buffer.from('Tarnwick stand-ins'));
  const name = sequence(der(TAG.set, sequence(oid(COMMON_NAME), text)));
  const extension = (id: Buffer, value: Buffer) => sequence(oid(id), der(TAG.octets, value));
  const isAuthority = sequence(Buffer.from('0101ff', 'hex'));
  const loopback = sequence(der(0x87, Buffer.of(127, 0, 0, 1)));
  const content = sequence(
    VERSION_3,
    Buffer.from('020101', 'hex'),
    ECDSA_WITH_SHA256,
    name,
    sequence(utcTime(now - 86_400_000), utcTime(now + 30 * 86_400_000)),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(
      0xa3,
      sequence(extension(BASIC_CONSTRAINTS, isAuthority), extension(ALTERNATIVE_NAME, loopback)),
    ),
  );
  // A DER bit string starts with the number of unused bits in its last byte, here 0.
  const signature = der(
    TAG.bits,
    Buffer.concat([Buffer.of(0), sign('sha256', content, privateKey)]),
  );
  const whole = sequence(content, ECDSA_WITH_SHA256, signature).toString('base64');
  const lines = whole.match(/.{1,64}/g)!.join('\n');
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }) as string,
    cert: `-----BEGIN CERTIFICATE-----\n${lines}\n-----END CERTIFICATE-----\n`,
  };
}

function sequence(...parts: Buffer[]): Buffer {
  return der(TAG.sequence, Buffer.concat(parts));
}

function der(tag: number, content: Buffer): Buffer {
  const { length } = content;
  // Lengths from 128 need extra bytes: 200 becomes `81 c8`, and 300 becomes `82 01 2c`. Content
  // must stay below 65,536 bytes.
  const size =
    length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.of(tag, ...size), content]);
}

function utcTime(at: number): Buffer {
  // Keeps two digits of the year and drops milliseconds: `2024-01-08T09:30:00.000Z` becomes
  // `240108093000`.
  const digits = new Date(at).toISOString().replace(/\D/g, '').slice(2, 14);
  return der(TAG.time, Buffer.from(`${digits}Z`));
}
