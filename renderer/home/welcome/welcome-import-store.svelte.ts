import type { ImportItem, SharedGameDirAnalysis } from '../../../bridge/records/launcher-import.ts';
import { api } from '../../base/api.ts';
import { analyzeSharing, folderKeyOf, listImportItems } from '../imports/import-items.ts';
import { launcherImportStore } from '../imports/launcher-import-store.svelte.ts';

export type WelcomeCategory = 'saves' | 'mods' | 'resourcepacks' | 'shaderpacks';

/** What the folder of this launcher's previous major version holds. */
export interface WelcomeManifest {
  profileCount: number;
  /** At most three. */
  icons: string[];
  categories: { key: WelcomeCategory; bytes: number }[];
  totalBytes: number;
}

const CATEGORIES: readonly WelcomeCategory[] = ['saves', 'mods', 'resourcepacks', 'shaderpacks'];
const SHOWN_ICONS = 3;

/** The state of the welcome screen, which offers to import the previous major version's data. */
export class WelcomeImportStore {
  #resolved = $state(false);
  #shouldShow = $state(false);
  #legacyDir = $state<string | null>(null);
  #manifest = $state.raw<WelcomeManifest | null>(null);
  #manifestEmpty = $state(false);
  #profiles = $state.raw<ImportItem[]>([]);
  #analysis = $state.raw<SharedGameDirAnalysis | null>(null);
  #importedCount = $state(0);

  /** One line for each profile that could not be imported. */
  failures = $state.raw<readonly string[]>([]);

  /** Profiles that can't be imported, although they may have worlds. */
  #staying = $state.raw<readonly ImportItem[]>([]);
  #broughtFolders = $state.raw<ReadonlySet<string>>(new Set());

  /** True once it is known if the welcome screen is shown. Until then the splash screen stays. */
  get resolved(): boolean {
    return this.#resolved;
  }

  get shouldShow(): boolean {
    return this.#shouldShow;
  }

  get legacyDir(): string | null {
    return this.#legacyDir;
  }

  get manifest(): WelcomeManifest | null {
    return this.#manifest;
  }

  /** True if the folder could not be read, or holds nothing that can be imported. */
  get manifestEmpty(): boolean {
    return this.#manifestEmpty;
  }

  /** Leaves out profiles that can't be imported. */
  get profiles(): readonly ImportItem[] {
    return this.#profiles;
  }

  get analysis(): SharedGameDirAnalysis | null {
    return this.#analysis;
  }

  get importedCount(): number {
    return this.#importedCount;
  }

  /** Names of profiles whose worlds were not imported. */
  get leftBehind(): string[] {
    return this.#staying
      .filter((item) => !this.#broughtFolders.has(folderKeyOf(item)))
      .map(({ name }) => name);
  }

  noteBrought(items: readonly ImportItem[]): void {
    this.#broughtFolders = new Set(items.map(folderKeyOf));
  }

  async initialize(): Promise<void> {
    try {
      const { welcomeScreenEnabled, welcomeCompleted } = await api.settings.getAll();
      if (!welcomeScreenEnabled || welcomeCompleted) return;
      const { found, dir } = await api.instances.launcherImport.detectTarnwick3();
      if (found) this.#offer(dir);
      else await this.#markCompleted();
    } catch (error) {
      // The launcher checks again at its next start.
      console.warn('Whether there is something to bring across is unknown:', error);
    } finally {
      this.#resolved = true;
    }
  }

  /** Closes the welcome screen for good. */
  complete(): void {
    this.#shouldShow = false;
    this.#finishInBackground();
  }

  #offer(dir: string): void {
    this.#legacyDir = dir;
    this.#shouldShow = true;
    launcherImportStore.onImported((count) => (this.#importedCount += count));
    void this.#loadManifest(dir);
  }

  #finishInBackground(): void {
    this.#markCompleted().catch((error: unknown) =>
      console.error('The welcome will come again:', error),
    );
  }

  async #markCompleted(): Promise<void> {
    await api.settings.set({ welcomeCompleted: true });
  }

  async #loadManifest(dir: string): Promise<void> {
    try {
      const { items } = await listImportItems('tarnwick3', dir);
      const profiles = items.filter(({ importable }) => importable);
      if (profiles.length === 0) {
        this.#manifestEmpty = true;
        return;
      }
      const analysis = await analyzeSharing(dir, profiles);
      this.#profiles = profiles;
      this.#analysis = analysis;
      this.#manifest = manifestOf(profiles, analysis);
      void this.#findStaying(dir, items, analysis);
    } catch (error) {
      console.warn('The folder of the previous version could not be measured:', error);
      this.#manifestEmpty = true;
    }
  }

  /** Finds profiles that can't be imported. Skips those whose shared folder holds no worlds. */
  async #findStaying(
    dir: string,
    items: readonly ImportItem[],
    analysis: SharedGameDirAnalysis,
  ): Promise<void> {
    const staying = items.filter(({ importable }) => !importable);
    const isMeasured = this.#profiles.some(({ sharesGameDir }) => sharesGameDir);
    try {
      const { categories } = isMeasured ? analysis : await analyzeSharing(dir, staying);
      const hasWorlds = categories.some(({ name }) => name === 'saves');
      this.#staying = staying.filter(({ sharesGameDir }) => !sharesGameDir || hasWorlds);
    } catch (error) {
      console.warn('Whether worlds stay behind is unknown:', error);
    }
  }
}

function manifestOf(
  profiles: readonly ImportItem[],
  { categories }: SharedGameDirAnalysis,
): WelcomeManifest {
  const bytesOf = (key: string) => categories.find(({ name }) => name === key)?.bytes ?? 0;
  return {
    profileCount: profiles.length,
    icons: profiles.flatMap(({ icon }) => icon || []).slice(0, SHOWN_ICONS),
    categories: CATEGORIES.map((key) => ({ key, bytes: bytesOf(key) })).filter(
      ({ bytes }) => bytes > 0,
    ),
    totalBytes: categories.reduce((sum, { bytes }) => sum + bytes, 0),
  };
}

export const welcomeImportStore = new WelcomeImportStore();
