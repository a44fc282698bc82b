export function underscoresToSpaces(text: string): string {
  return text.replaceAll('_', ' ');
}

/** "v1.2" and "V1.2" become "1.2"; a word that begins with the letter stays. */
export function stripVersionPrefix(version: string): string {
  return version.replace(/^v(?=\d)/i, '');
}

export function capitalizeWords(text: string): string {
  return text.replace(/(^|\s)\S/g, (start) => start.toUpperCase());
}

/** Orders names as the language of the system does. */
export const compareNames = new Intl.Collator().compare;
