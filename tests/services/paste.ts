import { StandIn } from './server.ts';

/** The public paste service for logs. */
export class PasteService extends StandIn {
  /** The shared texts by their id. */
  readonly pastes = new Map<string, string>();

  constructor() {
    super('paste');
    this.on('POST', '/1/log', ({ headers, body }) => {
      if (headers['content-type'] !== 'application/x-www-form-urlencoded') return { status: 415 };
      const content = new URLSearchParams(body.toString()).get('content');
      if (!content) return { body: { success: false, error: 'Required POST argument is empty.' } };
      const id = `log${this.pastes.size + 1}`;
      this.pastes.set(id, content);
      const [url, raw] = [`${this.url}/${id}`, `${this.url}/1/raw/${id}`];
      return { body: { success: true, id, url, raw } };
    });
    this.on('GET', '/1/raw/:id', ({ params }) => this.#textAnswer(params.id));
    this.on('GET', '/:id', ({ params }) => this.#textAnswer(params.id));
    this.on('GET', '/1/insights/:id', ({ params }) => {
      const isOutOfMemory = this.pastes.get(params.id ?? '')?.includes('OutOfMemoryError');
      const problem = {
        message: 'The game ran out of memory.',
        counter: 1,
        solutions: [{ message: 'Give the game more memory.' }],
      };
      return { body: { analysis: { problems: isOutOfMemory ? [problem] : [] } } };
    });
  }

  override async start(port?: number): Promise<this> {
    await super.start(port);
    this.endpoints = { LOG_PASTE_BASE: this.url };
    return this;
  }

  #textAnswer(id = ''): { status?: number; body?: string } {
    const body = this.pastes.get(id);
    return body === undefined ? { status: 404 } : { body };
  }
}
