import { randomBytes } from 'node:crypto';
import type { RequestListener } from 'node:http';
import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { AuthError } from './auth-error.ts';
import { listenOnLocalhost, serverFailure } from './localhost-servers.ts';
import { failurePage, successPage } from './result-page.ts';

const log = createLogger('Accounts/Microsoft');

const LOGIN_REDIRECT_PATH = '/relogin';
/** Enough to make an account first, or to get a parent's consent. */
const LOGIN_TIMEOUT_MS = 1_800_000;

export interface BrowserSignIn {
  authorizeUrl: string;
  clientId: string;
  /** Local ports to which the browser can return, tried in this order. */
  ports: readonly number[];
  openBrowser(url: string): Promise<void>;
  /** Called when no browser could be opened: the player can still open the address by hand. */
  onBrowserMissing(url: string): void;
  clock: Clock;
  /** Aborting it makes the sign-in fail with the signal's reason. */
  signal: AbortSignal;
}

export interface AuthorizationCode {
  code: string;
  /** Must be sent again when the code is exchanged for tokens. */
  redirectUri: string;
}

/**
 * Sends the player to the Microsoft sign-in page and waits for the browser to come back to a
 * small server on this machine.
 */
export async function signInThroughBrowser(options: BrowserSignIn): Promise<AuthorizationCode> {
  const { signal } = options;
  const { port, servers } = await listenOnLocalhost(options.ports);
  const redirectUri = `http://localhost:${port}${LOGIN_REDIRECT_PATH}`;
  // Any page in the browser can call the server, but only the sign-in page knows this value.
  const state = randomBytes(24).toString('base64url');
  const { promise, resolve, reject } = Promise.withResolvers<string>();

  const answer: RequestListener = (request, response) => {
    const { status, page, code, failure } = readRedirect(request.url ?? '', state);
    // Resolving or rejecting closes the server, so both wait until the page is sent.
    response.once('close', () => {
      if (code !== undefined) resolve(code);
      else if (failure !== undefined) reject(new AuthError(failure));
    });
    response.writeHead(status, { 'Content-Type': 'text/html', Connection: 'close' }).end(page);
  };
  for (const server of servers) {
    server.on('request', answer).on('error', (error) => reject(serverFailure(error)));
  }
  const cancel = (): void => reject(signal.reason);
  const stopTimer = options.clock.after(LOGIN_TIMEOUT_MS, () =>
    reject(new AuthError('Authentication timed out', 'timeout')),
  );

  try {
    signal.addEventListener('abort', cancel);
    if (signal.aborted) cancel();
    else {
      const address = authorizeAddress(options, redirectUri, state);
      options.openBrowser(address).catch((error: unknown) => {
        // The address must not get into the log: it holds `state`.
        const reason = errorMessage(error).replace(address, 'the sign-in page');
        log.warn('No browser came up:', reason);
        options.onBrowserMissing(address);
      });
    }
    return { code: await promise, redirectUri };
  } finally {
    signal.removeEventListener('abort', cancel);
    stopTimer();
    for (const server of servers) {
      server.close();
      server.closeAllConnections();
    }
  }
}

function authorizeAddress(
  { authorizeUrl, clientId }: BrowserSignIn,
  redirectUri: string,
  state: string,
): string {
  const query = new URLSearchParams({
    client_id: clientId,
    response_type: 'code',
    redirect_uri: redirectUri,
    scope: 'XboxLive.signin offline_access',
    prompt: 'select_account',
    state,
  });
  return `${authorizeUrl}?${query}`;
}

interface RedirectAnswer {
  status: number;
  page: string;
  code?: string;
  /** The error that ends the sign-in. Without `code` and `failure`, the sign-in goes on waiting. */
  failure?: string;
}

function readRedirect(address: string, state: string): RedirectAnswer {
  const url = URL.parse(address, 'http://localhost');
  if (url?.pathname !== LOGIN_REDIRECT_PATH) return { status: 404, page: '' };
  const query = url.searchParams;
  if (query.get('state') !== state) {
    return { status: 400, page: failurePage('This page does not belong to the current sign-in.') };
  }
  const error = query.get('error');
  if (error) {
    const failure = query.get('error_description') || error;
    return { status: 200, page: failurePage(failure), failure };
  }
  const code = query.get('code');
  if (code) return { status: 200, page: successPage(), code };
  const failure = 'No authorization code received';
  return { status: 400, page: failurePage(failure), failure };
}
