import { event, local, message, request, syncRequest, type PageSide } from './members.ts';

/**
 * All that passes between the windows and the back end. A request or an event that isn't here
 * doesn't exist.
 */
export const API = {} as const;

/** `window.api`, as pages see it. */
export type Api = PageSide<typeof API>;
