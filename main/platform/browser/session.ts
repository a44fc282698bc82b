import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import type { BrowserConnection, BrowserEvent } from './connection.ts';
import type { Place } from './profile.ts';

const log = createLogger('Windows/Browser');

/** Scripts of this world see the page, and the page doesn't see them. */
export const OWN_WORLD = 'tarnwick';

export interface PageOptions {
  address: string;
  place: Place;
  /** Runs without a window. It needs a browser of its own, so no window may be open. */
  isUnseen?: boolean;
  /** Sends what must be in force before the page loads. */
  prepare: (session: PageSession) => void;
  onEvent: (method: string, params: BrowserEvent['params']) => void;
  /** The page's window is gone. */
  onGone: (how: 'closed' | 'crashed') => void;
}

/** The way to one open page. */
export class PageSession {
  readonly targetId: string;
  readonly options: PageOptions;
  readonly #id: string;
  readonly #connection: BrowserConnection;
  #isClosing = false;

  constructor({ connection, sessionId, targetId }: PageTarget, options: PageOptions) {
    this.#connection = connection;
    this.#id = sessionId;
    this.targetId = targetId;
    this.options = options;
  }

  send<T = unknown>(method: string, params?: object): Promise<T> {
    return this.#connection.send<T>(method, params, this.#id);
  }

  /** Sends what may fail because the page has gone, which is then of no interest. */
  tell(method: string, params?: object): void {
    this.send(method, params).catch((error: unknown) =>
      log.debug('Not done:', errorMessage(error)),
    );
  }

  /** Closed, or about to be. */
  get isClosing(): boolean {
    return this.#isClosing;
  }

  reportGone(how: 'closed' | 'crashed'): void {
    this.#isClosing = true;
    this.options.onGone(how);
  }

  close(): void {
    if (this.#isClosing) return;
    this.#isClosing = true;
    this.#connection
      .send('Target.closeTarget', { targetId: this.targetId })
      .catch((error: unknown) => log.debug('Not closed:', errorMessage(error)));
  }
}

/** A page's window that is there, and that nobody has taken over yet. */
export interface PageTarget {
  connection: BrowserConnection;
  sessionId: string;
  targetId: string;
}
