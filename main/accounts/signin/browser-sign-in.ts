import { randomBytes } from 'node:crypto';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Clock } from '../../base/clock.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { AuthError } from './auth-error.ts';
import { failurePage, successPage } from './result-page.ts';

const LOGIN_REDIRECT_PATH = '/relogin';
const LOGIN_TIMEOUT_MS = 300_000;

export interface BrowserSignIn {
  authorizeUrl: string;
  clientId: string;
  /** Loopback ports for the way back, tried in this order. */
  ports: readonly number[];
  openBrowser(url: string): Promise<void>;
  clock: Clock;
  /** Ends the sign-in with the reason "cancelled". */
  signal: AbortSignal;
}

export interface AuthorizationCode {
  code: string;
  /** Must be named again when the code is exchanged. */
  redirectUri: string;
}

/**
 * Sends the player to the Microsoft sign-in page and waits for the browser to come back to a
 * small server on the loopback interface.
 */
export async function signInThroughBrowser(options: BrowserSignIn): Promise<AuthorizationCode> {
  const { signal } = options;
  const server = createServer();
  const port = await listenOnFirstFreePort(server, options.ports);
  const redirectUri = `http://localhost:${port}${LOGIN_REDIRECT_PATH}`;
  // Any page in the browser can call the server, but only the sign-in page knows this value.
  const state = randomBytes(24).toString('base64url');
  const { promise, resolve, reject } = Promise.withResolvers<string>();

  server.on('request', (request, response) => {
    const { status, page, code, failure } = readRedirect(request.url ?? '', state);
    // The outcome closes the server, so the page must have gone out before.
    response.once('close', () => {
      if (code !== undefined) resolve(code);
      else if (failure !== undefined) reject(new AuthError(failure));
    });
    response.writeHead(status, { 'Content-Type': 'text/html', Connection: 'close' }).end(page);
  });
  server.on('error', (error) => reject(serverFailure(error)));
  const cancel = (): void => reject(new AuthError('Authentication cancelled', 'cancelled'));
  const stopTimer = options.clock.after(LOGIN_TIMEOUT_MS, () =>
    reject(new AuthError('Authentication timed out', 'timeout')),
  );

  try {
    signal.addEventListener('abort', cancel);
    if (signal.aborted) cancel();
    else {
      options
        .openBrowser(authorizeAddress(options, redirectUri, state))
        .catch((error: unknown) =>
          reject(new AuthError(`Failed to open the browser: ${errorMessage(error)}`)),
        );
    }
    return { code: await promise, redirectUri };
  } finally {
    signal.removeEventListener('abort', cancel);
    stopTimer();
    server.close();
    server.closeAllConnections();
  }
}

async function listenOnFirstFreePort(server: Server, ports: readonly number[]): Promise<number> {
  for (const port of ports) {
    try {
      await listen(server, port);
      return (server.address() as AddressInfo).port;
    } catch (error) {
      // EACCES: Windows keeps the port for itself.
      if (['EADDRINUSE', 'EACCES'].includes(errorCode(error) ?? '')) continue;
      throw serverFailure(error);
    }
  }
  throw new AuthError(
    'All ports are in use. Please close other applications and try again.',
    'ports_unavailable',
  );
}

function serverFailure(error: unknown): AuthError {
  return new AuthError(`Failed to start auth server: ${errorMessage(error)}`);
}

function listen(server: Server, port: number): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', () => {
      server.off('error', reject);
      resolve();
    });
  });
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
  /** Ends the sign-in; without it and without a code the sign-in goes on waiting. */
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
