import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { StandIn } from '../../../tests/services/server.ts';
import { ASSETS_DIR } from '../../core/paths.ts';
import { loadOrFetchAssetIndex } from './asset-index.ts';

let service: StandIn;
beforeAll(async () => void (service = await new StandIn('assets').start()));
afterAll(() => service.stop());

/**
 * The object's name shows the origin: "stored" came from disk, "fetched" from the server.
 */
const indexOf = (name: string) => ({ objects: { [name]: { hash: 'ab', size: 1 } } });

test.each([
  ['whole', JSON.stringify(indexOf('stored')), indexOf('stored')],
  ['cut short', '{"objects": {"sto', indexOf('fetched')],
  ['empty', '', indexOf('fetched')],
  ['strange', '{"error": "try later"}', indexOf('fetched')],
])('without a known hash, an index is used if it can be read: %s', async (_, stored, expected) => {
  service.get('/17.json', indexOf('fetched'));
  const file = path.join(ASSETS_DIR, 'indexes', '17.json');
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, stored);
  const reference = { id: '17', url: `${service.url}/17.json`, sha1: '', size: 0 };
  expect(await loadOrFetchAssetIndex(file, reference)).toEqual(expected);
  // A fetched index must also have replaced the unreadable file.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(expected);
});
