import { expect, test } from 'vitest';
import { setCurseforgeApiKey } from './curseforge-key.ts';
import { requestHeadersFor } from './request-headers.ts';

test.each([
  ['https://edge.forgecdn.net/files/1/2/a.jar', 'the key'],
  ['https://mediafilez.forgecdn.net/files/1/2/a.jar', 'the key'],
  ['http://edge.forgecdn.net/files/1/2/a.jar', undefined],
  ['https://evilforgecdn.net/a.jar', undefined],
  ['https://forgecdn.net.example/a.jar', undefined],
  ['https://cdn.modrinth.com/a.jar', undefined],
])('%s gets as CurseForge’s key: %s', (address, key) => {
  setCurseforgeApiKey('the key');
  expect(requestHeadersFor(new URL(address))['x-api-key']).toBe(key);
});
