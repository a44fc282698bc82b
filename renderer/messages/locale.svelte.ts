/** The languages of the interface, in the order in which the settings offer them. */
export const SUPPORTED_LOCALES = ['en', 'pl', 'es', 'pt'] as const;

export type Locale = (typeof SUPPORTED_LOCALES)[number];

const STORAGE_KEY = 'preferred-locale';

/**
 * The language that every message is shown in. Local storage carries it to the other windows:
 * they follow a change at once, and never choose a language themselves.
 */
class LocaleStore {
  #current = $state<Locale>('en');

  constructor() {
    this.#show(storedLocale() ?? 'en');
    window.addEventListener('storage', (event) => {
      // The key is null when the whole storage was cleared; the choice then stays until the next start.
      if (event.key === STORAGE_KEY) this.#show(storedLocale() ?? 'en');
    });
  }

  get current(): Locale {
    return this.#current;
  }

  /** Chooses the language at start; the main window calls it once, before it mounts its root. */
  init(): void {
    this.#apply(detectInitialLocale());
  }

  setLocale(locale: Locale): void {
    if (locale !== this.#current) this.#apply(locale);
  }

  #apply(locale: Locale): void {
    localStorage.setItem(STORAGE_KEY, locale);
    this.#show(locale);
  }

  #show(locale: Locale): void {
    this.#current = locale;
    document.documentElement.lang = locale;
  }
}

/** The stored choice, else the first of the system's languages that we speak, else English. */
export function detectInitialLocale(): Locale {
  const stored = storedLocale();
  if (stored) return stored;
  for (const language of navigator.languages ?? [navigator.language]) {
    const match = supported(language) ?? supported(language.split('-')[0]);
    if (match) return match;
  }
  return 'en';
}

function storedLocale(): Locale | undefined {
  return supported(localStorage.getItem(STORAGE_KEY));
}

function supported(code: string | null | undefined): Locale | undefined {
  return SUPPORTED_LOCALES.find((locale) => locale === code);
}

export const localeStore = new LocaleStore();
