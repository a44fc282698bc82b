import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { Api } from '../../../bridge/api.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { createAccounts } from '../../../tests/accounts.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { openPage } from '../../../tests/page.ts';
import { MicrosoftServices } from '../../../tests/services/microsoft.ts';
import { PasteService } from '../../../tests/services/paste.ts';
import { registerAccountManager } from '../../accounts/signin/account-manager.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { LOG_FILE, USER_DATA_DIR } from '../../core/paths.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { registerCrashRequests } from '../crash/requests.ts';
import { registerInstanceManager } from '../records/instance-manager.ts';
import type { InstanceManager } from '../records/instance-manager.ts';
import { registerSharingRequests } from './requests.ts';

const directory = path.join(USER_DATA_DIR, 'one');
const platform = new RecordingPlatform();

let paste: PasteService;
let microsoft: MicrosoftServices;
let api: Api;

beforeAll(async () => {
  api = openPage(platform);
  [paste, microsoft] = await Promise.all([
    new PasteService().start(),
    new MicrosoftServices().start(),
  ]);
  replaceEndpoints({ ...paste.endpoints, ...microsoft.endpoints });
  const accounts = createAccounts({
    folder: USER_DATA_DIR,
    platform,
    services: microsoft,
    clock: new ManualClock(),
  });
  registerAccountManager(() => accounts);
  registerInstanceManager(() => {
    const instance = { id: 'one', directory } as InstanceRecord;
    return { getInstance: (id) => (id === 'one' ? instance : null) } as InstanceManager;
  });
  registerCrashRequests();
  registerSharingRequests();
  for (const name of ['Steve', 'Alex']) {
    microsoft.addPlayer(name);
    await accounts.loginMicrosoft();
  }
});
afterAll(() => Promise.all([paste.stop(), microsoft.stop()]));
beforeEach(() => paste.pastes.clear());

const NOT_FOUND = { success: false, error: 'not_found' };

it('shares the log of the launcher without the names and secrets of any account', async () => {
  rmSync(LOG_FILE, { force: true });
  expect(await api.app.shareLauncherLog()).toEqual(NOT_FOUND);
  mkdirSync(path.dirname(LOG_FILE), { recursive: true });
  writeFileSync(LOG_FILE, ' \n');
  expect(await api.app.shareLauncherLog()).toEqual(NOT_FOUND);

  const tokens = [...microsoft.tokens('minecraft'), ...microsoft.tokens('refresh')];
  expect(tokens).toHaveLength(4);
  writeFileSync(LOG_FILE, `alex and steve\n${tokens.join('\n')}`);
  expect(await api.app.shareLauncherLog()).toMatchObject({ success: true });
  const [shared] = paste.pastes.values();
  expect(shared).toBe(
    `<REDACTED_USERNAME> and <REDACTED_USERNAME>${'\n<REDACTED_TOKEN>'.repeat(4)}`,
  );
});

it('shares and opens crash reports of the instance only', async () => {
  const folder = path.join(directory, 'crash-reports');
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, 'crash-1.txt'), 'Boom');
  writeFileSync(path.join(directory, 'secret.txt'), 'secret');
  expect(await api.game.shareCrashReport('one', '../crash-1.txt')).toMatchObject({ success: true });
  expect([...paste.pastes.values()]).toEqual(['Boom']);
  for (const name of ['../secret.txt', '..', '', 'crash-2.txt']) {
    expect(await api.game.shareCrashReport('one', name)).toEqual(NOT_FOUND);
  }
  expect(await api.game.shareCrashReport('two', 'crash-1.txt')).toEqual(NOT_FOUND);

  expect(await api.game.openCrashReport('one', 'crash-1.txt')).toEqual({ success: true });
  expect(platform.shell.openedPaths).toEqual([path.join(folder, 'crash-1.txt')]);
  const invalid = { success: false, error: 'Invalid crash report path' };
  expect(await api.game.openCrashReport('one', '..')).toEqual(invalid);
  expect(await api.game.openCrashReport('two', 'x')).toMatchObject({ error: 'Instance not found' });
});

it('shares the text of a console', async () => {
  expect(await api.game.shareLog('one', ' \n ')).toEqual(NOT_FOUND);
  expect(await api.game.shareLog('two', 'text')).toEqual(NOT_FOUND);
  await api.game.shareLog('one', '--accessToken old Alex');
  expect([...paste.pastes.values()]).toEqual([
    '--accessToken <REDACTED_TOKEN> <REDACTED_USERNAME>',
  ]);
});
