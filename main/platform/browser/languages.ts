/** The languages that a Unix session names, most wanted first: "pl_PL.UTF-8" gives "pl-PL" and "pl". */
export function languagesOf(env: NodeJS.ProcessEnv): string[] {
  const locale = env.LC_ALL || env.LC_MESSAGES || env.LANG || '';
  // `LANGUAGE` counts only if the locale names a language, unlike "C" and "POSIX".
  const wanted = isLanguage(locale) && env.LANGUAGE ? env.LANGUAGE.split(':') : [locale];
  const tags = wanted.filter(isLanguage).flatMap((name) => {
    const [, language, region] = LOCALE_NAME.exec(name)!;
    return region ? [`${language}-${region}`, language!] : [language!];
  });
  return [...new Set(tags)];
}

/** Language, region, and then the encoding and a variant. */
const LOCALE_NAME = /^([a-z]{2,3})(?:_([A-Z]{2}))?(?:[.@].*)?$/;

function isLanguage(name: string): boolean {
  return LOCALE_NAME.test(name);
}
