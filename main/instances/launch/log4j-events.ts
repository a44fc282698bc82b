import { unescapeMarkup } from '../../base/markup.ts';

/** One event of the game's logging framework. */
export interface LogEntry {
  /** Milliseconds since the epoch. */
  timestamp: number;
  level: string;
  thread: string;
  logger: string;
  message: string;
  /** As the player reads it; may have several lines. */
  formatted: string;
}

/** An event that doesn't end within this many characters is passed on as it is. */
const MAX_BUFFER = 10_000;

const XML_BEGINS = /^\s*(?:<log4j:event|<\?xml)/i;
const EVENT_START = /<log4j:Event\s/i;
const EVENT_END = /<\/log4j:Event>/i;
const MESSAGE = /<log4j:Message>(?:\s*<!\[CDATA\[(.*?)\]\]>|(.*?)<\/log4j:Message>)/is;
const THROWABLE = /<log4j:Throwable>\s*<!\[CDATA\[(.*?)\]\]>/is;

/** Some versions of the game print log events as XML. This makes readable lines of them. */
export class Log4jEventParser {
  readonly #now: () => number;
  #buffer = '';
  /** Once a game has begun with XML, it stays with it. */
  #isXmlMode = false;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** Answers nothing while an event isn't complete. Plain text comes back unchanged. */
  parseLine(line: string): string | LogEntry | undefined {
    this.#isXmlMode ||= XML_BEGINS.test(line);
    if (!this.#isXmlMode) return line;
    this.#buffer += `${line}\n`;
    const entry = this.#takeEntry();
    if (entry || this.#buffer.length <= MAX_BUFFER) return entry;
    return this.#takeBuffer();
  }

  /** What is left when the output has ended. */
  flush(): string | undefined {
    return this.#takeBuffer().trim() || undefined;
  }

  #takeEntry(): LogEntry | undefined {
    const start = this.#buffer.search(EVENT_START);
    if (start === -1) return this.#takePlainText();
    const fromStart = this.#buffer.slice(start);
    const end = EVENT_END.exec(fromStart);
    if (!end) return undefined;
    const length = end.index + end[0].length;
    this.#buffer = fromStart.slice(length);
    return this.#read(fromStart.slice(0, length));
  }

  /** Between the events other parts of the game print as they like. */
  #takePlainText(): LogEntry | undefined {
    if (this.#buffer.includes('<')) return undefined;
    const message = this.#takeBuffer().trim();
    if (message === '') return undefined;
    const facts = { timestamp: this.#now(), level: 'INFO', thread: 'main', logger: '' };
    return { ...facts, message, formatted: message };
  }

  #takeBuffer(): string {
    const text = this.#buffer;
    this.#buffer = '';
    return text;
  }

  #read(event: string): LogEntry {
    const attribute = (name: string) => new RegExp(`\\s${name}="([^"]*)"`).exec(event)?.[1];
    const timestamp = Number.parseInt(attribute('timestamp') ?? '', 10) || this.#now();
    const level = attribute('level') ?? 'INFO';
    const thread = attribute('thread') ?? 'main';
    const [, verbatim, escaped = ''] = MESSAGE.exec(event) ?? [];
    const throwable = THROWABLE.exec(event)?.[1];
    const message =
      (verbatim ?? unescapeMarkup(escaped)) + (throwable ? `\n${throwable.trimEnd()}` : '');
    return {
      timestamp,
      level,
      thread,
      logger: attribute('logger') ?? '',
      message,
      formatted: `[${timeOfDay(timestamp)}] [${thread}/${level}]: ${message}`,
    };
  }
}

/** "09:05:03" in local time. */
function timeOfDay(timestamp: number): string {
  const date = new Date(timestamp);
  return [date.getHours(), date.getMinutes(), date.getSeconds()]
    .map((part) => String(part).padStart(2, '0'))
    .join(':');
}
