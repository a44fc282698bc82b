import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import type { BrowserConnection, BrowserEvent } from './connection.ts';
import type { Place } from './profile.ts';

const log = createLogger('Windows/Browser');

/** The isolated world of the program's scripts: they see the page, but it doesn't see them. */
export const OWN_WORLD = 'tarnwick';

export interface SessionOptions {
  address: string;
  place: Place;
  /** Runs the page without a window. This fails while any window is open. */
  isUnseen?: boolean;
  /** Sends the settings that must apply before the page loads. */
  prepare: (session: PageSession) => void;
  onEvent: (method: string, params: BrowserEvent['params']) => void;
  onGone: (how: 'closed' | 'crashed') => void;
}

/** The connection to one open page. */
export class PageSession {
  readonly targetId: string;
  readonly options: SessionOptions;
  readonly #id: string;
  readonly #connection: BrowserConnection;
  #isClosing = false;

  constructor({ connection, sessionId, targetId }: PageTarget, options: SessionOptions) {
    this.#connection = connection;
    this.#id = sessionId;
    this.targetId = targetId;
    this.options = options;
  }

  send<T = unknown>(method: string, params?: object): Promise<T> {
    return this.#connection.send<T>(method, params, this.#id);
  }

  /** Sends a request whose failure doesn't matter, since the page may have gone. */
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

/** A new window, before a `PageSession` takes it over. */
export interface PageTarget {
  connection: BrowserConnection;
  sessionId: string;
  targetId: string;
}
