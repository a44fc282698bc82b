import { createCipheriv } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

/** Noise that is the same in every process. */
export const noise = createCipheriv('aes-128-ctr', Buffer.alloc(16), Buffer.alloc(16)).update(
  Buffer.alloc(8 * 1024 * 1024),
);

/** Started as a process, this file serves the noise at "/<start>/<length>", and sends its port. */
if (process.send) {
  const server = createServer((request, response) => {
    const [, start = 0, length = 0] = (request.url ?? '').split('/').map(Number);
    response.writeHead(200, { 'content-length': length });
    response.end(noise.subarray(start, start + length));
  });
  server.listen(0, '127.0.0.1', () => process.send!((server.address() as AddressInfo).port));
}
