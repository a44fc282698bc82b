/** Puts `window.api` in place. Imported first by every page. */

import { createApi } from './client.ts';
import { createPageTransport, pathOfFile } from './page-transport.ts';
import type { PlatformName } from './records/system.ts';

/** The page's globals that are used here. `bridge/` is compiled without a browser's types. */
interface PageGlobals {
  api?: unknown;
  readonly navigator: { readonly platform: string; readonly onLine?: boolean };
  addEventListener(event: 'online' | 'offline', listener: () => void): void;
  removeEventListener(event: 'online' | 'offline', listener: () => void): void;
}

const page = globalThis as unknown as PageGlobals;

page.api = createApi(createPageTransport(), {
  'app.platform': platformName(page.navigator.platform),
  'net.isOnline': () => page.navigator.onLine ?? true,
  'net.onStatusChange': onStatusChange,
  'utils.getPathForFile': pathOfFile,
});

/** Returns Node.js's name for the browser's system. The back end runs on the same machine. */
function platformName(browserPlatform: string): PlatformName {
  if (browserPlatform.startsWith('Win')) return 'win32';
  return browserPlatform.startsWith('Mac') ? 'darwin' : 'linux';
}

function onStatusChange(listener: (online: boolean) => void): () => void {
  const online = () => listener(true);
  const offline = () => listener(false);
  page.addEventListener('online', online);
  page.addEventListener('offline', offline);
  return () => {
    page.removeEventListener('online', online);
    page.removeEventListener('offline', offline);
  };
}
