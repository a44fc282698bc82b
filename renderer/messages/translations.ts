import type en from './en.json';

export type MessageKey = keyof typeof en;

export type Texts = Partial<Record<MessageKey, string>>;

/** Translations are loaded when needed, as plain text: browsers read JSON faster than code. */
const LOADERS: Readonly<Record<string, () => Promise<{ default: string }>>> = {
  pl: () => import('./pl.json?raw'),
  es: () => import('./es.json?raw'),
  pt: () => import('./pt.json?raw'),
};

const loaded = new Map<string, Texts>();

/** Undefined for English, and for a language that isn't loaded: messages are then in English. */
export function translationsIn(locale: string): Texts | undefined {
  return loaded.get(locale);
}

/** Always true for English, which needs no translations. */
export function isLoaded(locale: string): boolean {
  return !Object.hasOwn(LOADERS, locale) || loaded.has(locale);
}

export async function loadTranslations(locale: string): Promise<void> {
  if (isLoaded(locale)) return;
  const { default: text } = await LOADERS[locale]!();
  loaded.set(locale, JSON.parse(text) as Texts);
}

export async function loadAllTranslations(): Promise<void> {
  await Promise.all(Object.keys(LOADERS).map(loadTranslations));
}
