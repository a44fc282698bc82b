import { registerServerRequests } from './servers/requests.ts';

/** Called once at start-up. Each subject of the content has its requests beside it. */
export function registerContentRequests(): void {
  registerServerRequests();
}
