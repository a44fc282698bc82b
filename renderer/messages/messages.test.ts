/*
 * Runs the message functions against the real JSON catalogs: the language of a text, its
 * parameters, lookup by a run-time key, the locale at start, and the agreement of the translations
 * with English. All translations are loaded before the tests run, since a message is in English as
 * long as its language isn't loaded. The tests share `localStorage` and `localeStore`, so both are
 * reset before each one.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import en from './en.json';
import es from './es.json';
import { detectInitialLocale, localeStore } from './locale.svelte.ts';
import { findMessage, m, messageByKey, messageModule, type MessageKey } from './messages.ts';
import { PARAMETERS } from './parameters.ts';
import pl from './pl.json';
import pt from './pt.json';
import { ENGLISH_ONLY, SAME_WORDS } from './same-words.ts';
import { loadAllTranslations } from './translations.ts';

await loadAllTranslations();

beforeEach(() => {
  localStorage.clear();
  localeStore.setLocale('en');
});

describe('a message', () => {
  test('comes in the current language, or in that of the call', () => {
    localeStore.setLocale('pl');
    expect(m.common_cancel()).toBe('Anuluj');
    expect(m.common_cancel({}, { locale: 'es' })).toBe('Cancelar');
    // Locales are matched exactly: 'PL' and 'pt-BR' name no loaded translation, so the call falls
    // back to English, and not to the current language, which is Polish here.
    for (const locale of ['en', 'PL', 'pt-BR', 'xx', '']) {
      expect(m.common_cancel({}, { locale })).toBe('Cancel');
    }
  });

  test('takes its values as they are', () => {
    // `$&` and `$'` have a meaning in `String.replace`, and `{count}` looks like a parameter. The
    // value survives because `fill` joins pieces that were split beforehand and never scans the
    // result again.
    expect(m.a11y_icon_select({ name: "$& {count} {name} <b> $'" })).toBe(
      "Select icon: $& {count} {name} <b> $'",
    );
    // Numbers are joined as plain strings, so Polish gets "2.5" without a decimal comma.
    expect(m.java_memory_gb({ value: 2.5 }, { locale: 'pl' })).toBe('2.5 GB');
    expect(m.content_bulk_partial_toast({ ok: 3, failed: 1 })).toBe('3 succeeded, 1 failed');
  });

  test('only compiles with its own parameters', () => {
    // @ts-expect-error: the name is missing
    expect(m.a11y_icon_select({})).toBe('Select icon: ');
    // @ts-expect-error: a fixed text has no parameters
    expect(m.common_cancel({ name: 'x' })).toBe('Cancel');
    // @ts-expect-error: no such message
    expect(m.common_cancle).toBeUndefined();
  });
});

test('a key that comes as data finds its message, and an unknown one finds none', () => {
  expect(messageByKey('settings_section_general')).toBe('General');
  expect(messageByKey('a11y_server_join', { name: 'Hub' })).toBe('Join Hub');
  // 'm' is in the searched table, but as an object, and only functions count as messages.
  // 'constructor' would be found on an ordinary object; the table has no prototype.
  for (const key of ['Developer', 'm', 'constructor', '__proto__', '']) {
    expect(messageByKey(key)).toBe(key);
    expect(findMessage(key)).toBeUndefined();
  }
});

test('the messages are in the order of their keys, with `m` among them', () => {
  const keys = Object.keys(messageModule);
  expect(keys).toEqual([...keys].sort());
  // `m` keeps the order of en.json, so this fails if that file itself isn't sorted.
  expect(keys.filter((key) => key !== 'm')).toEqual(Object.keys(m));
});

describe('the language', () => {
  test.each([
    ['the stored choice', 'es', ['pl'], 'es'],
    ['the first language we speak', null, ['xx-XX', 'pt-BR', 'pl'], 'pt'],
    ['not an unknown stored one', 'xx', ['pl'], 'pl'],
    ['English for want of a better one', null, ['PT-BR', 'xx'], 'en'],
  ])('at start is %s', async (_, stored, languages, expected) => {
    if (stored) localStorage.setItem('preferred-locale', stored);
    else localStorage.removeItem('preferred-locale');
    // `configurable` lets the next row define the property again.
    Object.defineProperty(navigator, 'languages', { value: languages, configurable: true });
    expect(detectInitialLocale()).toBe(expected);
    await localeStore.init();
    expect(localStorage.getItem('preferred-locale')).toBe(expected);
    expect(document.documentElement.lang).toBe(expected);
  });

  test('follows a change that another window made', () => {
    localStorage.setItem('preferred-locale', 'pt');
    // Browsers send this event only to other windows, so the test has to dispatch it itself.
    window.dispatchEvent(new StorageEvent('storage', { key: 'preferred-locale' }));
    expect(localeStore.current).toBe('pt');
    expect(m.common_download()).toBe('Download');
  });
});

describe('the catalog', () => {
  const keys = Object.keys(en) as MessageKey[];
  const parameters: Partial<Record<MessageKey, readonly string[]>> = PARAMETERS;

  test.each(Object.entries({ en, pl, es, pt }))(
    'has in braces just the parameters that callers give, in %s',
    (_, texts) => {
      const wrong = keys.filter((key) => {
        const names = Array.from(texts[key].matchAll(/\{(\w+)\}/g), ([, name]) => name!);
        // These stand for fixed names, which no caller gives.
        const given = names.filter((name) => !['logPasteHost', 'websiteHost'].includes(name));
        // Whatever brace is left once the whole placeholders are gone is torn, as in "{name" or
        // "{first name}".
        const isTorn = /[{}]/.test(texts[key].replaceAll(/\{\w+\}/g, ''));
        // Sorting lets a translation use its parameters in another order. Repeats still count:
        // "{name} {name}" gives "name,name", which differs from a single "name".
        return isTorn || given.sort().join() !== [...(parameters[key] ?? [])].sort().join();
      });
      expect(wrong).toEqual([]);
      expect(Object.keys(parameters).filter((key) => !(key in en))).toEqual([]);
    },
  );

  test.each(Object.entries({ pl, es, pt }))('is whole and translated in %s', (locale, texts) => {
    // The order counts too: a translation must list its keys just as en.json does.
    expect(Object.keys(texts)).toEqual(keys);
    const sameWords: readonly string[] = SAME_WORDS[locale as keyof typeof SAME_WORDS];
    const untranslated = keys.filter(
      (key) => texts[key] === en[key] && !ENGLISH_ONLY.test(key) && !sameWords.includes(en[key]),
    );
    expect(untranslated).toEqual([]);
  });
});
