import { isLoaded, loadTranslations } from './translations.ts';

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
  /** The language that was chosen last. Its texts may still be loading. */
  #wanted: Locale = 'en';

  constructor() {
    window.addEventListener('storage', (event) => {
      // The key is null when the whole storage was cleared; the choice then stays until the next start.
      if (event.key === STORAGE_KEY) void this.restore();
    });
  }

  get current(): Locale {
    return this.#current;
  }

  /** Chooses the language at start. The main window mounts its root component only after that. */
  async init(): Promise<void> {
    await this.#apply(detectInitialLocale());
  }

  /** Shows the stored language. The main window starts with `init`, other windows with this. */
  async restore(): Promise<void> {
    await this.#show(storedLocale() ?? 'en');
  }

  setLocale(locale: Locale): void {
    if (locale !== this.#wanted) void this.#apply(locale);
  }

  async #apply(locale: Locale): Promise<void> {
    localStorage.setItem(STORAGE_KEY, locale);
    await this.#show(locale);
  }

  /** Changes the language at once if its texts are loaded, or else as soon as they are. */
  async #show(locale: Locale): Promise<void> {
    this.#wanted = locale;
    if (!isLoaded(locale)) {
      try {
        await loadTranslations(locale);
      } catch (error) {
        console.error('Texts stay in English:', error);
      }
      if (locale !== this.#wanted) return;
    }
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
