/*
 * Keeps shared logs in memory and answers for them as a paste service does. A post is checked and
 * stored under a new id, and the other routes look the text up by that id in the same map.
 */
import { StandIn } from './server.ts';

const MAX_BODY_BYTES = 20 * 1024 * 1024;

/** The public paste service for logs. */
export class PasteService extends StandIn {
  /** The shared texts by their id. */
  readonly pastes = new Map<string, string>();

  constructor() {
    super('paste');
    this.on('POST', '/1/log', ({ headers, body }) => {
      if (headers['content-type'] !== 'application/json') return { status: 415 };
      // Counts bytes, not characters; a body of exactly 20,971,520 bytes still passes.
      if (body.length > MAX_BODY_BYTES) return { status: 413 };
      const { content } = JSON.parse(body.toString()) as { content?: unknown };
      if (typeof content !== 'string' || content === '') {
        return { status: 400, body: { success: false, error: 'Required field is empty.' } };
      }
      // The ids run log1, log2 and so on. They stay unique only as long as nothing is removed from
      // the map.
      const id = `log${this.pastes.size + 1}`;
      this.pastes.set(id, content);
      const [url, raw] = [`${this.url}/${id}`, `${this.url}/1/raw/${id}`];
      // Whoever has the token can delete the log.
      return { body: { success: true, id, url, raw, token: 'secret' } };
    });
    this.on('GET', '/1/raw/:id', ({ params }) => this.#textAnswer(params.id));
    this.on('GET', '/:id', ({ params }) => this.#textAnswer(params.id));
    this.on('GET', '/1/insights/:id', ({ params }) => {
      // An unknown id is no error here: it gets an empty list of problems.
      const isOutOfMemory = this.pastes.get(params.id ?? '')?.includes('OutOfMemoryError');
      const problem = {
        message: 'The game ran out of memory.',
        counter: 1,
        solutions: [{ message: 'Give the game more memory.' }],
      };
      return { body: { analysis: { problems: isOutOfMemory ? [problem] : [] } } };
    });
  }

  override async start(): Promise<this> {
    // The address has its port only after this, so the endpoint is set afterwards.
    await super.start();
    this.endpoints = { LOG_PASTE_BASE: this.url };
    return this;
  }

  #textAnswer(id = ''): { status?: number; body?: string } {
    const body = this.pastes.get(id);
    return body === undefined ? { status: 404 } : { body };
  }
}
