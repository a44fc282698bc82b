/*
 * Checks how the failures of several connection attempts become one line of text.
 */
import { expect, test } from 'vitest';
import { errorMessage } from './errors.ts';

test('when none of a server’s addresses answers, the text names each reason once', () => {
  const refusal = (code: string, address: string) =>
    Object.assign(new Error(`connect ${code} ${address}:443`), { code });
  const error = new AggregateError([
    refusal('ETIMEDOUT', '192.0.2.1'),
    refusal('ENETUNREACH', '2001:db8::1'),
    refusal('ETIMEDOUT', '192.0.2.2'),
  ]);
  // The two ETIMEDOUT errors give one text: that of the later address, in the place of the first.
  expect(errorMessage(error)).toBe(
    'connect ETIMEDOUT 192.0.2.2:443, connect ENETUNREACH 2001:db8::1:443',
  );
});
