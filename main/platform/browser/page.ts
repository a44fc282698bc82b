import { randomUUID } from 'node:crypto';
import { PAGE_LINK, type HeldText } from '../../../bridge/page-transport.ts';
import { PAGE_ORIGIN } from '../../../bridge/scheme-address.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import type { PageServer, ResourceType } from '../page-server.ts';
import { MAX_RESPONSE_BYTES, type SchemeResponse } from '../platform.ts';
import type { BrowserHost } from './host.ts';
import { PAGE_GUARD, REPORT_FUNCTION, watcherText, type PageReport } from './page-watcher.ts';
import type { Place } from './profile.ts';
import { OWN_WORLD, type PageSession } from './session.ts';

const log = createLogger('Windows/Page');

const FORBIDDEN = 403;

/** Whether the browser draws the page now. A hidden page may still get one frame, but not two. */
const NEXT_PICTURE = `new Promise((resolve) => {
  requestAnimationFrame(() => requestAnimationFrame(() => resolve(true)));
  setTimeout(() => resolve(false), 500);
})`;

/** In characters. A longer text isn't sent to the page: the page fetches it in pieces. */
const MAX_TEXT = 50_000;
const TEXT_PIECE_BYTES = 16 * 1024 ** 2;

export interface PageOptions {
  address: string;
  place: Place;
  isUnseen?: boolean;
  colorScheme: string;
  /** As "#18181b". */
  backgroundColor: string;
  server: PageServer;
  /** Makes the window's close button ask through `onCloseRequested`. */
  asksToClose?: boolean;
}

export interface PageEvents {
  onReport(report: PageReport): void;
  onPost(text: string): void;
  onPostSync(text: string): string;
  /** The window now shows this address, which is one of the program's own. */
  onAddress(address: string): void;
  /** The user wants to close the window. It stays open until the program closes it. */
  onCloseRequested?(): void;
  /** The page's process has ended without a crash. The window may show the browser's error. */
  onProcessEnd?(): void;
  onGone(how: 'closed' | 'crashed'): void;
}

/** A request that the browser holds back until it is told the answer. */
interface HeldRequest {
  requestId: string;
  request: { method: string; url: string; postDataEntries?: { bytes?: string }[] };
  frameId: string;
  resourceType: ResourceType;
}

interface ContextCreated {
  context: {
    id: number;
    uniqueId: string;
    origin: string;
    auxData?: { isDefault?: boolean; frameId?: string };
  };
}

/**
 * One page in its window: answers its requests, carries texts to and from it, and keeps every
 * page that isn't the program's own out of the window and away from the back end.
 */
export class Page {
  readonly #session: PageSession;
  readonly #server: PageServer;
  readonly #events: PageEvents;
  readonly #asksToClose: boolean;
  /** The context of the page's own scripts; undefined while a page loads. */
  #context: { id: number; uniqueId: string } | undefined;
  /** The page's scripts are held back until this has resolved. */
  #isPrepared: Promise<void> | undefined;
  #outbox: string[] = [];
  /** Pieces of the long texts that the page is to fetch, by their tokens. */
  readonly #heldTexts = new Map<string, Uint8Array>();
  /** The last address that was the program's own. */
  #address: string;
  /** Whether a foreign page is open. The origin isn't enough to tell, as for "about:blank". */
  #isForeign = false;
  #isGone = false;

  static async open(host: BrowserHost, options: PageOptions, events: PageEvents): Promise<Page> {
    let page: Page | undefined;
    await host.open({
      address: options.address,
      place: options.place,
      isUnseen: options.isUnseen ?? false,
      prepare: (session) => {
        page = new Page(session, options, events);
        page.#prepare(options);
      },
      onEvent: (method, params) => page!.#receive(method, params),
      onGone: (how) => {
        page!.#isGone = true;
        events.onGone(how);
      },
    });
    return page!;
  }

  private constructor(session: PageSession, options: PageOptions, events: PageEvents) {
    this.#session = session;
    this.#server = options.server;
    this.#address = options.address;
    this.#events = events;
    this.#asksToClose = options.asksToClose ?? false;
  }

  get isGone(): boolean {
    return this.#isGone;
  }

  /** Texts of one turn of the event loop travel together. */
  post(text: string): void {
    if (this.#outbox.push(text) === 1) queueMicrotask(() => this.#flush());
  }

  send<T = unknown>(method: string, params?: object): Promise<T> {
    return this.#session.send<T>(method, params);
  }

  tell(method: string, params?: object): void {
    this.#session.tell(method, params);
  }

  setColorScheme(scheme: string): void {
    const features = [{ name: 'prefers-color-scheme', value: scheme }];
    this.#session.tell('Emulation.setEmulatedMedia', { features });
  }

  /** Returns whether the browser draws the page: true while any part of the page can be seen. */
  async isDrawn(): Promise<boolean> {
    const { result } = await this.#session.send<{ result: { value?: boolean } }>(
      'Runtime.evaluate',
      { expression: NEXT_PICTURE, awaitPromise: true, returnByValue: true },
    );
    return result.value ?? false;
  }

  focus(): void {
    this.#session.tell('Page.bringToFront');
  }

  close(): void {
    this.#session.close();
  }

  #prepare({ colorScheme, backgroundColor }: PageOptions): void {
    const session = this.#session;
    session.tell('Fetch.enable', {
      patterns: [
        { urlPattern: `${PAGE_ORIGIN}/*` },
        // To keep other pages out of the window.
        { urlPattern: '*', resourceType: 'Document' },
      ],
    });
    session.tell('Page.enable');
    session.tell('Runtime.enable');
    session.tell('Inspector.enable');
    session.tell('Runtime.addBinding', {
      name: REPORT_FUNCTION,
      executionContextName: OWN_WORLD,
    });
    this.setColorScheme(colorScheme);
    const [r, g, b] = Buffer.from(backgroundColor.slice(1), 'hex');
    session.tell('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } });
    this.#isPrepared = session.send('Runtime.addBinding', { name: PAGE_LINK.post }).then(
      () => undefined,
      () => undefined,
    );
  }

  #flush(): void {
    const outbox = this.#outbox;
    this.#outbox = [];
    // While a page loads, no script can receive the texts: they are dropped.
    if (!this.#context) return;
    const texts = outbox.map((text) => (text.length > MAX_TEXT ? this.#hold(text) : text));
    this.#session.tell('Runtime.evaluate', {
      uniqueContextId: this.#context.uniqueId,
      expression: `globalThis.${PAGE_LINK.receive}?.(${JSON.stringify(texts)})`,
      silent: true,
    });
  }

  // oxlint-disable-next-line typescript/no-explicit-any -- as many shapes as the protocol has events
  #receive(method: string, params: any): void {
    switch (method) {
      case 'Fetch.requestPaused':
        void this.#answer(params as HeldRequest);
        break;
      case 'Runtime.bindingCalled':
        this.#hear(params as { name: string; payload: string; executionContextId: number });
        break;
      case 'Runtime.executionContextCreated':
        this.#enterContext(params as ContextCreated);
        break;
      case 'Runtime.executionContextDestroyed':
        if (this.#context?.id === params.executionContextId) this.#leaveContext();
        break;
      case 'Runtime.executionContextsCleared':
        this.#leaveContext();
        break;
      case 'Page.frameNavigated':
        if (!params.frame.parentId) {
          this.#arrive(params.frame.url + (params.frame.urlFragment ?? ''));
        }
        break;
      case 'Page.navigatedWithinDocument':
        if (params.frameId === this.#session.targetId) this.#arrive(params.url);
        break;
      case 'Page.javascriptDialogOpening':
        if (params.type === 'beforeunload') this.#answerClosing();
        break;
      case 'Runtime.exceptionThrown':
        log.error('A page failed:', describeException(params.exceptionDetails));
        break;
      case 'Runtime.consoleAPICalled':
        if (params.type === 'error') log.error(describeConsole(params.args));
        break;
      case 'Inspector.targetCrashed':
        log.error('A page has crashed and is loaded again');
        this.#session.tell('Page.reload');
        break;
      case 'Inspector.detached':
        if (params.reason === 'Render process gone.') this.#events.onProcessEnd?.();
        break;
    }
  }

  #enterContext({ context }: ContextCreated): void {
    const { frameId, isDefault } = context.auxData ?? {};
    if (!isDefault || frameId !== this.#session.targetId || context.origin !== PAGE_ORIGIN) return;
    if (this.#isForeign) return;
    this.#context = { id: context.id, uniqueId: context.uniqueId };
    this.#session.tell('Runtime.evaluate', {
      uniqueContextId: context.uniqueId,
      expression: PAGE_GUARD,
    });
    this.#watch().catch((error: unknown) => log.debug('Not watched:', errorMessage(error)));
  }

  #leaveContext(): void {
    this.#context = undefined;
    this.#heldTexts.clear();
  }

  async #watch(): Promise<void> {
    const { executionContextId } = await this.#session.send<{ executionContextId: number }>(
      'Page.createIsolatedWorld',
      { frameId: this.#session.targetId, worldName: OWN_WORLD },
    );
    await this.#session.send('Runtime.evaluate', {
      contextId: executionContextId,
      expression: watcherText({ asksToClose: this.#asksToClose }),
    });
  }

  #answerClosing(): void {
    const isAllowed = this.#session.isClosing;
    this.#session.tell('Page.handleJavaScriptDialog', { accept: isAllowed });
    if (!isAllowed) this.#events.onCloseRequested?.();
  }

  /** Passes on the page's messages. Embedded pages can send some too, but these are refused. */
  #hear(call: { name: string; payload: string; executionContextId: number }): void {
    if (call.name === REPORT_FUNCTION) {
      this.#events.onReport(JSON.parse(call.payload) as PageReport);
    } else if (call.executionContextId === this.#context?.id) {
      this.#events.onPost(call.payload);
    } else {
      log.warn('A request of a foreign page was refused');
    }
  }

  #arrive(address: string): void {
    this.#isForeign = !address.startsWith(`${PAGE_ORIGIN}/`);
    if (this.#isForeign) {
      log.warn('A foreign page took the place of the launcher, which comes back');
      this.#session.tell('Page.navigate', { url: this.#address });
      return;
    }
    this.#address = address;
    this.#events.onAddress(address);
  }

  async #answer({ requestId, request, frameId, resourceType }: HeldRequest): Promise<void> {
    const isOwnFrame = frameId === this.#session.targetId;
    if (!request.url.startsWith(`${PAGE_ORIGIN}/`)) {
      // The program's page may embed foreign ones, such as a video, but they can't replace it.
      if (isOwnFrame)
        this.#session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      else this.#session.tell('Fetch.continueRequest', { requestId });
      return;
    }
    if (!isOwnFrame || (this.#isForeign && resourceType !== 'Document')) {
      this.#session.tell('Fetch.failRequest', { requestId, errorReason: 'AccessDenied' });
      return;
    }
    const { status, headers, body } = await this.#respond(request, resourceType);
    if (resourceType !== 'Document') {
      await this.#isPrepared;
    } else if (status === FORBIDDEN) {
      // The window keeps showing its current page.
      this.#session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    } else {
      // `#arrive` sets this too late: the new page's first requests would be refused.
      this.#isForeign = false;
    }
    const allHeaders = { 'x-content-type-options': 'nosniff', ...headers };
    this.#session.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(allHeaders).map(([name, value]) => ({ name, value })),
      body: Buffer.from(body).toString('base64'),
    });
  }

  async #respond(
    request: HeldRequest['request'],
    resourceType: ResourceType,
  ): Promise<SchemeResponse> {
    const path = request.url.slice(PAGE_ORIGIN.length);
    try {
      if (path === PAGE_LINK.syncPath && request.method === 'POST') {
        return { status: 200, body: this.#events.onPostSync(bodyOf(request)) };
      }
      if (path.startsWith(PAGE_LINK.filePath) && resourceType !== 'Document') {
        return { status: 200, body: await this.#pathOfFile(path.slice(PAGE_LINK.filePath.length)) };
      }
      if (path.startsWith(PAGE_LINK.textPath) && resourceType !== 'Document') {
        return this.#handOver(path.slice(PAGE_LINK.textPath.length));
      }
      const answer = await this.#server.answer({ ...request, resourceType });
      if (answer.body.length <= MAX_RESPONSE_BYTES) return answer;
      log.warn(`${path} is too large for a page`);
      return { status: 413, body: 'Too large' };
    } catch (error) {
      log.error(`${request.method} ${path} failed:`, errorMessage(error));
      return { status: 500, body: 'Error' };
    }
  }

  #hold(text: string): HeldText {
    const bytes = Buffer.from(text);
    const tokens: string[] = [];
    for (let start = 0; start < bytes.length; start += TEXT_PIECE_BYTES) {
      const token = randomUUID();
      this.#heldTexts.set(token, bytes.subarray(start, start + TEXT_PIECE_BYTES));
      tokens.push(token);
    }
    return { tokens };
  }

  #handOver(token: string): SchemeResponse {
    const text = this.#heldTexts.get(token);
    this.#heldTexts.delete(token);
    return text === undefined ? { status: 404, body: 'Not found' } : { status: 200, body: text };
  }

  /** Returns the path of the file that the page holds under this token. */
  async #pathOfFile(token: string): Promise<string> {
    const { result } = await this.#session.send<{ result: { objectId?: string } }>(
      'Runtime.evaluate',
      {
        uniqueContextId: this.#context?.uniqueId,
        expression: `${PAGE_LINK.heldFile}(${JSON.stringify(token)})`,
      },
    );
    const { objectId } = result;
    if (!objectId) throw new Error('The page holds no such file');
    try {
      const { path } = await this.#session.send<{ path: string }>('DOM.getFileInfo', { objectId });
      return path;
    } finally {
      this.#session.tell('Runtime.releaseObject', { objectId });
    }
  }
}

function bodyOf(request: HeldRequest['request']): string {
  const parts = (request.postDataEntries ?? []).map(({ bytes }) =>
    Buffer.from(bytes ?? '', 'base64'),
  );
  return Buffer.concat(parts).toString();
}

function describeException(details: {
  text: string;
  exception?: { description?: string };
}): string {
  return details.exception?.description ?? details.text;
}

function describeConsole(args: { value?: unknown; description?: string }[]): string {
  return args.map(({ value, description }) => description ?? String(value)).join(' ');
}
