import { unescapeMarkup } from '../../base/markup.ts';

/** An event that doesn't end within this many characters is passed on as it is. */
const MAX_EVENT = 1_000_000;

const EVENT_START = /<log4j:Event\s/i;
/** Within CDATA an end tag is part of the text. */
const MARKS = /<!\[CDATA\[|\]\]>|<\/log4j:Event>/gi;

/**
 * Some versions of the game print log events as XML. This makes readable lines of them; all that
 * stands between the events is passed on at once.
 */
export class Log4jEventParser {
  readonly #now: () => number;
  /** Whether any line has begun with an event. Before that, events in mid-line are left as text. */
  #isXmlMode = false;
  /** The lines so far of an event whose end is still to come. */
  #event = '';
  #isInCdata = false;
  /** The empty line behind an event belongs to it. */
  #isAfterEvent = false;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** The lines that can be shown now: none while an event isn't complete. */
  parseLine(line: string): string[] {
    if (this.#event !== '') return this.#continueEvent(line);
    const isPartOfEvent = this.#isAfterEvent && isBlank(line);
    this.#isAfterEvent = false;
    if (isPartOfEvent) return [];

    const start = line.search(EVENT_START);
    const before = line.slice(0, Math.max(start, 0));
    this.#isXmlMode ||= start !== -1 && isBlank(before);
    if (start === -1 || !this.#isXmlMode) return [line];
    return [...(isBlank(before) ? [] : [before]), ...this.#continueEvent(line.slice(start))];
  }

  /** What is left when the output has ended. */
  flush(): string[] {
    return this.#takeEvent().split('\n').slice(0, -1);
  }

  #continueEvent(line: string): string[] {
    const end = this.#findEnd(line);
    if (end === undefined) {
      this.#event += `${line}\n`;
      return this.#event.length > MAX_EVENT ? this.flush() : [];
    }
    const event = this.#takeEvent() + line.slice(0, end);
    const after = line.slice(end);
    this.#isAfterEvent = isBlank(after);
    return [...formatEvent(event, this.#now), ...(isBlank(after) ? [] : [after])];
  }

  #findEnd(line: string): number | undefined {
    for (const { 0: mark, index } of line.matchAll(MARKS)) {
      if (mark === ']]>') this.#isInCdata = false;
      else if (mark.startsWith('<!')) this.#isInCdata = true;
      else if (!this.#isInCdata) return index + mark.length;
    }
    return undefined;
  }

  #takeEvent(): string {
    const event = this.#event;
    this.#event = '';
    this.#isInCdata = false;
    return event;
  }
}

function isBlank(text: string): boolean {
  return text.trim() === '';
}

/** Returns lines such as "[09:05:03] [main/INFO]: Stopping!". */
function formatEvent(event: string, now: () => number): string[] {
  const attribute = (name: string) => {
    const value = new RegExp(`\\s${name}="([^"]*)"`).exec(event)?.[1];
    return value && unescapeMarkup(value);
  };
  const timestamp = Number.parseInt(attribute('timestamp') ?? '', 10) || now();
  const source = `${attribute('thread') ?? 'main'}/${attribute('level') ?? 'INFO'}`;
  const throwable = textOf(event, 'Throwable').trimEnd();
  const message = textOf(event, 'Message') + (throwable && `\n${throwable}`);
  return `[${timeOfDay(timestamp)}] [${source}]: ${message}`.split('\n');
}

/** A text that holds "]]>" comes as several CDATA sections, with the "]]>" escaped between them. */
function textOf(event: string, element: string): string {
  const content = new RegExp(`<log4j:${element}>((?:<!\\[CDATA\\[.*?\\]\\]>|[^<])*)`, 'is').exec(
    event,
  );
  return (content?.[1] ?? '')
    .trim()
    .replace(
      /<!\[CDATA\[(.*?)\]\]>|[^<]+/gs,
      (text, verbatim?: string) => verbatim ?? unescapeMarkup(text),
    );
}

/** "09:05:03" in local time. */
function timeOfDay(timestamp: number): string {
  const date = new Date(timestamp);
  return [date.getHours(), date.getMinutes(), date.getSeconds()]
    .map((part) => String(part).padStart(2, '0'))
    .join(':');
}
