import type { Api } from '../../bridge/api.ts';

declare global {
  interface Window {
    /** Set before the first script of a page runs. */
    readonly api: Api;
  }
}

/** The back end, as pages see it. Tests and the gallery put a stand-in in its place. */
export const api: Api = window.api;
