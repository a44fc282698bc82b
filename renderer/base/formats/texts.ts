export function underscoresToSpaces(text: string): string {
  return text.replaceAll('_', ' ');
}

/** "v1.2" and "V1.2" become "1.2"; a word such as "vanilla" stays. */
export function stripVersionPrefix(version: string): string {
  return version.replace(/^v(?=\d)/i, '');
}

export function capitalizeWords(text: string): string {
  return text.replace(/(^|\s)\S/g, (start) => start.toUpperCase());
}

const NAMES_IN_NOTICE = 3;

/** The first few names, and how many more there are: a notice must not outgrow the window. */
export function namesForNotice(names: readonly string[]): string {
  const hidden = names.length - NAMES_IN_NOTICE;
  const shown = names.slice(0, NAMES_IN_NOTICE).join(', ');
  return hidden > 0 ? `${shown}, +${hidden}` : shown;
}

/** Letters that Unicode doesn't split into a plain letter and an accent. */
const PLAIN_LETTERS: Readonly<Record<string, string>> = {
  ł: 'l',
  ø: 'o',
  đ: 'd',
  ı: 'i',
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
};

/**
 * For searches: in lower case and without accents, so that "elan" finds "Élan", and without the
 * blank behind a word that a double click copies along.
 */
export function searchable(text: string): string {
  return text
    .trim()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/\P{ASCII}/gu, (letter) => PLAIN_LETTERS[letter] ?? letter);
}

/** Orders names as the language of the system does. */
export const compareNames = new Intl.Collator().compare;
