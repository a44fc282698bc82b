/** Questions and answers of the domain name system, as RFC 1035 lays them out in bytes. */

export type AddressFamily = 4 | 6;

export interface DnsAnswer {
  addresses: string[];
  /** How long the answer may be kept, in seconds. */
  ttl: number;
}

const TYPE_CODES: Record<AddressFamily, number> = { 4: 1, 6: 28 };
const CLASS_INTERNET = 1;
const HEADER_BYTES = 12;
const RECURSION_DESIRED = 0x0100;

/** Asks for the addresses of a host. The id stays 0: HTTPS itself matches answers to questions. */
export function encodeQuestion(host: string, family: AddressFamily): Buffer {
  const header = Buffer.alloc(HEADER_BYTES);
  header.writeUInt16BE(RECURSION_DESIRED, 2);
  header.writeUInt16BE(1, 4);
  const labels = host
    .split('.')
    .flatMap((label) => [Buffer.from([label.length]), Buffer.from(label, 'ascii')]);
  const end = Buffer.from([0, 0, TYPE_CODES[family], 0, CLASS_INTERNET]);
  return Buffer.concat([header, ...labels, end]);
}

/** The addresses in an answer; none when the resolver knows of none. Fails on a broken answer. */
export function decodeAnswer(message: Buffer, family: AddressFamily): DnsAnswer {
  const questions = message.readUInt16BE(4);
  const answers = message.readUInt16BE(6);
  let at = HEADER_BYTES;
  for (let i = 0; i < questions; i++) at = skipName(message, at) + 4;

  const addresses: string[] = [];
  let ttl = Infinity;
  for (let i = 0; i < answers; i++) {
    at = skipName(message, at);
    const type = message.readUInt16BE(at);
    const length = message.readUInt16BE(at + 8);
    const data = message.subarray(at + 10, at + 10 + length);
    if (type === TYPE_CODES[family] && length === (family === 4 ? 4 : 16)) {
      addresses.push(family === 4 ? data.join('.') : toIPv6(data));
      ttl = Math.min(ttl, message.readUInt32BE(at + 4));
    }
    at += 10 + length;
  }
  return { addresses, ttl: addresses.length > 0 ? ttl : 0 };
}

function skipName(message: Buffer, start: number): number {
  let at = start;
  for (;;) {
    const length = message.readUInt8(at);
    if (length === 0) return at + 1;
    // The two high bits mark a pointer: the rest of the name stands earlier in the message.
    if (length >= 0xc0) return at + 2;
    at += 1 + length;
  }
}

function toIPv6(data: Buffer): string {
  return Array.from({ length: 8 }, (_, i) => data.readUInt16BE(i * 2).toString(16)).join(':');
}
