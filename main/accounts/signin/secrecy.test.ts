/*
 * Runs sign-ins and refreshes against test services, both successful and failing, then searches
 * the files in the user data folder for "-token-". The check relies on the test services' tokens
 * containing that text. The log is opened and the endpoints are replaced before the first request,
 * so that the search covers what the requests log.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { MicrosoftServices } from '../../../tests/services/microsoft.ts';

it('leaves no token readable in any file, the log among them', async () => {
  const { createAccounts } = await import('../../../tests/accounts.ts');
  const { systemClock } = await import('../../base/clock.ts');
  const { replaceEndpoints } = await import('../../core/endpoints.ts');
  const { openLog } = await import('../../base/log.ts');
  const { LOG_FILE, USER_DATA_DIR } = await import('../../core/paths.ts');
  const { openPage } = await import('../../../tests/page.ts');
  const { RecordingPlatform } = await import('../../platform/recording.ts');
  const { registerAuthRequests } = await import('./requests.ts');

  openLog(LOG_FILE);
  const services = await new MicrosoftServices().start();
  replaceEndpoints(services.endpoints);
  services.addPlayer('Alex');
  const platform = new RecordingPlatform();
  const api = openPage(platform);
  const clock = systemClock;
  const accounts = createAccounts({ folder: USER_DATA_DIR, platform, services, clock });
  registerAuthRequests(accounts);

  await api.auth.initialize();
  const login = await api.auth.loginMicrosoft();
  const id = login.ok ? login.account.id : '';
  await accounts.refreshToken(id, { force: true });
  // Answers that hold tokens and yet can't be read, and everything that can fail.
  for (const at of [
    '/oauth20_token.srf',
    '/user',
    '/xsts',
    '/authentication',
    '/minecraft/profile',
  ]) {
    // A token followed by "{" isn't JSON, so `TokenChain` reports "service_unavailable". If its
    // message quoted the body, `loginFailure` would write the token to the log.
    const [token] = services.tokens('minecraft');
    services.trouble(at, { body: `${token}{` }, 1);
    expect(await api.auth.loginMicrosoft()).toMatchObject({ reason: 'service_unavailable' });
  }
  platform.secrets.isAvailable = false;
  expect(await api.auth.loginMicrosoft()).toMatchObject({ reason: 'no_keyring' });
  // With the services stopped, the forced refresh covers a missing connection as well as bad
  // answers.
  await services.stop();
  await expect(accounts.refreshToken(id, { force: true })).rejects.toThrow();

  // The recursive listing also names folders, which `readFileSync` can't read, so only files are
  // kept.
  const files = readdirSync(USER_DATA_DIR, { recursive: true, encoding: 'utf8' })
    .map((name) => path.join(USER_DATA_DIR, name))
    .filter((file) => statSync(file).isFile());
  const readable = files.filter((file) => /-token-/.test(readFileSync(file, 'utf8')));
  expect(readable).toEqual([]);
  // The search would also pass if nothing had been written. These checks prove that the failures
  // reached the log and that the accounts were saved.
  expect(readFileSync(LOG_FILE, 'utf8')).toContain('Microsoft login failed');
  expect(files).toContain(path.join(USER_DATA_DIR, 'accounts.json'));
});
