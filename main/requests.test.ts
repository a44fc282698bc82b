/*
 * Checks, on a recording platform, that requests have handlers and that held ones wait for the
 * startup of the data folder.
 */
import { beforeAll, expect, it } from 'vitest';
import { API, type Api } from '../bridge/api.ts';
import { openPage } from '../tests/page.ts';
import { isServed } from './core/bridge.ts';
import { runDataDirStartup } from './core/data-dir/startup.ts';
import { RecordingPlatform } from './platform/recording.ts';
import { registerRequests } from './requests.ts';

let api: Api;
beforeAll(() => {
  api = openPage(new RecordingPlatform());
  registerRequests();
});

it('has a handler for every request of the windows', () => {
  expect(pathsWithoutHandler(API)).toEqual([]);
});

it('lets requests that may write into the data folder wait until that can be used', async () => {
  const answered: string[] = [];
  const note = (name: string) => () => answered.push(name);
  // Not awaited here, since it can't settle before the startup below has run. Only a rejection is
  // noted, so the test relies on the empty argument failing.
  const modpack = api.servers.installModpack({} as never).catch(note('modpack'));
  await api.app.getOsInfo().then(note('system'));
  await runDataDirStartup();
  await modpack;
  expect(answered).toEqual(['system', 'modpack']);
});

/**
 * A member without a kind is a group and is searched in turn, so a missing handler shows up as
 * "servers.installModpack".
 */
function pathsWithoutHandler(members: object, prefix = ''): string[] {
  return Object.entries(members).flatMap(([name, member]) => {
    const path = prefix + name;
    if (!('kind' in member)) return pathsWithoutHandler(member as object, `${path}.`);
    const reachesBackEnd = ['request', 'sync', 'message'].includes(member.kind);
    return reachesBackEnd && !isServed(member.channel) ? [path] : [];
  });
}
