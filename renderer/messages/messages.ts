import { LOG_PASTE_HOST, WEBSITE_HOST } from '../../bridge/public-hosts.ts';
import english from './en.json?raw';
import { localeStore } from './locale.svelte.ts';
import type { PARAMETERS } from './parameters.ts';
import { translationsIn, type MessageKey } from './translations.ts';

export type { MessageKey };

export type MessageParams = Readonly<Record<string, string | number>>;

export interface MessageOptions {
  /** The language of this one call, in place of the current one. */
  locale?: string;
}

/** The type checker shows this text for a parameter that isn't listed. */
type Unlisted = 'missing in parameters.ts';

/** A text of the catalog. `Message` alone is one without parameters, `Message<'name'>` needs a name. */
export type Message<Parameter extends string = never> = [Parameter] extends [never]
  ? (params?: Readonly<Record<string, Unlisted>>, options?: MessageOptions) => string
  : (params: Readonly<Record<Parameter, string | number>>, options?: MessageOptions) => string;

type ParameterOf<Key> = Key extends keyof typeof PARAMETERS
  ? (typeof PARAMETERS)[Key][number]
  : never;

type Messages = { readonly [Key in MessageKey]: Message<ParameterOf<Key>> };

type AnyMessage = (params?: MessageParams, options?: MessageOptions) => string;

const en = JSON.parse(english) as Readonly<Record<MessageKey, string>>;

/** Every message under its key: `m.common_cancel()`, `m.a11y_server_join({ name })`. */
export const m = table<Messages>(Object.keys(en).map((key) => [key, message(key as MessageKey)]));

/** The table that `findMessage` searches, sorted by key. */
export const messageModule = table<Messages & { readonly m: Messages }>(
  [...Object.entries(m), ['m', m] as const].sort(([a], [b]) => (a < b ? -1 : 1)),
);

/** The text under a key that is known only at run time; undefined if there is no such message. */
export function findMessage(key: string, params?: MessageParams): string | undefined {
  const entry = (messageModule as Readonly<Record<string, unknown>>)[key];
  return typeof entry === 'function' ? (entry as AnyMessage)(params) : undefined;
}

export function messageByKey(key: string, params?: MessageParams): string {
  return findMessage(key, params) ?? key;
}

/** The table has no prototype, so that a key such as "constructor" finds nothing. */
function table<Table>(entries: Iterable<readonly [string, unknown]>): Table {
  return Object.freeze(Object.assign(Object.create(null), Object.fromEntries(entries)));
}

function message(key: MessageKey): AnyMessage {
  return (params, options) => {
    const texts = translationsIn(options?.locale ?? localeStore.current);
    return fill(split(texts?.[key] ?? en[key]), params);
  };
}

const splitTexts = new Map<string, readonly string[]>();

/**
 * Returns literal text at the even places and names of parameters at the odd ones. Each text is
 * split when it is first shown, since a start shows few of them.
 */
function split(text: string): readonly string[] {
  let pieces = splitTexts.get(text);
  if (!pieces) {
    pieces = text
      .replace('{logPasteHost}', LOG_PASTE_HOST)
      .replace('{websiteHost}', WEBSITE_HOST)
      .split(/\{(\w+)\}/);
    splitTexts.set(text, pieces);
  }
  return pieces;
}

function fill(pieces: readonly string[], params: MessageParams | undefined): string {
  if (pieces.length === 1) return pieces[0]!;
  return pieces.map((piece, index) => (index % 2 ? (params?.[piece] ?? '') : piece)).join('');
}
