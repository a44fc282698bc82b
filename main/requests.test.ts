import { expect, it } from 'vitest';
import { API } from '../bridge/api.ts';
import { isServed } from './core/bridge.ts';
import { setPlatform } from './platform/current.ts';
import { RecordingPlatform } from './platform/recording.ts';
import { registerRequests } from './requests.ts';

it('has a handler for every request of the windows', () => {
  setPlatform(new RecordingPlatform());
  registerRequests();
  expect(pathsWithoutHandler(API)).toEqual([]);
});

function pathsWithoutHandler(members: object, prefix = ''): string[] {
  return Object.entries(members).flatMap(([name, member]) => {
    const path = prefix + name;
    if (!('kind' in member)) return pathsWithoutHandler(member as object, `${path}.`);
    const reachesBackEnd = ['request', 'sync', 'message'].includes(member.kind);
    return reachesBackEnd && !isServed(member.channel) ? [path] : [];
  });
}
