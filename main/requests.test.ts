import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { API } from '../bridge/api.ts';
import { isServed } from './core/bridge.ts';
import { setPlatform } from './platform/current.ts';
import { RecordingPlatform } from './platform/recording.ts';
import { registerRequests } from './requests.ts';

/** Requests that are only prepared, a path below `window.api` on each line. */
const NOT_SERVED_YET = new URL('not-served-yet.txt', import.meta.url);

it('has a handler for every request that is not listed as "not served yet"', () => {
  setPlatform(new RecordingPlatform());
  registerRequests();
  const listed = readFileSync(NOT_SERVED_YET, 'utf8').split(/\s+/).filter(Boolean);
  const unserved = pathsWithoutHandler(API);
  expect({
    'no handler, not in the list': unserved.filter((path) => !listed.includes(path)),
    'served or gone, still in the list': listed.filter((path) => !unserved.includes(path)),
  }).toEqual({ 'no handler, not in the list': [], 'served or gone, still in the list': [] });
});

function pathsWithoutHandler(members: object, prefix = ''): string[] {
  return Object.entries(members).flatMap(([name, member]) => {
    const path = prefix + name;
    if (!('kind' in member)) return pathsWithoutHandler(member as object, `${path}.`);
    const reachesBackEnd = ['request', 'sync', 'message'].includes(member.kind);
    return reachesBackEnd && !isServed(member.channel) ? [path] : [];
  });
}
