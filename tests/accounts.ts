/*
 * Builds a real account manager for tests, with its file in a temporary or other given folder and
 * its sign-in pointed at the test services. The caller's clock is shared by the manager and the
 * sign-in, so both see the same time. Port 0 lets the system pick a free port for the redirect.
 */
import path from 'node:path';
import { AccountManager } from '../main/accounts/signin/account-manager.ts';
import { AccountStore } from '../main/accounts/signin/account-store.ts';
import { MicrosoftAuth } from '../main/accounts/signin/microsoft-auth.ts';
import type { Clock } from '../main/base/clock.ts';
import { chooseTokenCipher } from '../main/core/token-cipher.ts';
import type { Platform } from '../main/platform/platform.ts';
import type { MicrosoftServices } from './services/microsoft.ts';

/**
 * Returns an account manager with its file in `folder`. Call `replaceEndpoints(services.endpoints)`
 * first. `loginMicrosoft` then signs in the player whom `services.atBrowser` holds.
 */
export function createAccounts(options: {
  folder: string;
  platform: Platform;
  services: MicrosoftServices;
  clock: Clock;
}): AccountManager {
  const { folder, platform, services, clock } = options;
  return new AccountManager({
    store: new AccountStore(
      path.join(folder, 'accounts.json'),
      chooseTokenCipher(platform.secrets),
    ),
    auth: new MicrosoftAuth({
      clientId: services.clientId,
      // A plain request plays the browser and follows the redirects. It isn't awaited, so the
      // sign-in can go on to wait for its answer.
      openBrowser: async (url) => void fetch(url),
      clock,
      redirectPorts: [0],
    }),
    clock,
  });
}
