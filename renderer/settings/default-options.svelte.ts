import type { AppSettings, DefaultLaunchOptions } from '../../bridge/records/settings.ts';
import { api } from '../base/api.ts';
import { JvmArgList } from '../instance/settings/java/jvm-arg-list.svelte.ts';
import { isStored } from './stored-change.ts';

type TextOption = Exclude<keyof DefaultLaunchOptions, 'jvmArgs'>;

/** The default launch options, as the settings page edits them. Instances can have their own. */
export class DefaultOptions {
  readonly jvmArgs = new JvmArgList((args) => {
    this.#store({ jvmArgs: args.length > 0 ? args.map((arg) => arg.trim()) : undefined });
  });
  #texts = $state.raw<Partial<Record<TextOption, string>>>({});
  #isLoaded = $state(false);
  /** True if the launcher uses its own wrapper: the user's wrapper command is then ignored. */
  #isWrapperLocked = $state(false);

  constructor() {
    void this.#load();
  }

  /** True once reading the options has succeeded or failed. */
  get isLoaded(): boolean {
    return this.#isLoaded;
  }

  get isWrapperLocked(): boolean {
    return this.#isWrapperLocked;
  }

  text(option: TextOption): string {
    return this.#texts[option] ?? '';
  }

  setText(option: TextOption, text: string): void {
    this.#texts = { ...this.#texts, [option]: text };
    // Environment variables stay as typed: blanks at their ends may belong to the values.
    const stored = option === 'envVars' ? text : text.trim();
    this.#store({ [option]: text.trim() ? stored : undefined });
  }

  /** Stores only the changed option: others that could not be read must not be overwritten. */
  #store(defaultOptions: { [Key in keyof DefaultLaunchOptions]: DefaultLaunchOptions[Key] }): void {
    void isStored(api.settings.set({ defaultOptions }));
  }

  async #load(): Promise<void> {
    let settings: AppSettings | undefined;
    try {
      settings = await api.settings.getAll();
    } catch (error) {
      console.error('The default options could not be read:', error);
    }
    const { jvmArgs = [], ...texts } = settings?.defaultOptions ?? {};
    this.jvmArgs.show(jvmArgs);
    this.#texts = texts;
    this.#isWrapperLocked = api.app.platform === 'win32' && settings?.preferDedicatedGpu === true;
    this.#isLoaded = true;
  }
}
