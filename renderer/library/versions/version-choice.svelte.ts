/*
 * Holds what the user has picked (game version, loader and build) next to the fetched lists that
 * it is matched against. The entry to install and the option lists are derived from these fields,
 * so the methods only set fields and never update a result by hand. `load` fetches the lists, and
 * `reset` can preset a choice before that; the entry then stays undefined until the lists arrive.
 * Choosing a version can change the loader, and a new version or loader drops the chosen build,
 * while choosing a build changes nothing else.
 */
import type { GameType } from '../../../bridge/game-types.ts';
import type { ModdedVersionEntry, VersionEntry } from '../../../bridge/records/versions.ts';
import type { SearchableSelectOption } from '../../base/controls/searchable-select-option.ts';
import { m } from '../../messages/messages.ts';
import {
  fabricFamilyMemberFor,
  fetchAllVersionData,
  isFabricFamily,
  LOADER_OPTIONS,
  loaderButtonsFor,
  type AllVersionData,
  type LoaderOption,
  type ModdedVersions,
} from '../instances/version-lists.ts';

/**
 * A release is listed with `undefined` so that it gets no sublabel. A type that is absent here is
 * shown by its raw name.
 */
const TYPE_NAMES: Readonly<Record<string, string | undefined>> = {
  release: undefined,
  snapshot: 'Snapshot',
  old_beta: 'Beta',
  old_alpha: 'Alpha',
};

const NOTHING_LOADED: ModdedVersions = new Map();

export interface Chosen {
  minecraftVersion?: string;
  loader?: GameType;
  loaderVersionId?: string;
}

/** A version of the game, with or without a mod loader, as the user puts it together. */
export class VersionChoice {
  /**
   * Replaced as a whole and never changed in place, so it needs no deep reactivity.
   */
  #data = $state.raw<AllVersionData>();
  /**
   * Raised by `load` and `reset`. A load whose number is no longer the current one drops its
   * result.
   */
  #loads = 0;
  #isLoading = $state(false);
  #isUnavailable = $state(false);
  #minecraftVersion = $state('');
  #loader = $state<GameType>('vanilla');
  #loaderVersionId = $state('');

  /** If true, the user can also choose snapshots, old versions and local ones. */
  showAll = $state(false);

  /**
   * An id that is also official finds nothing here, because `fetchAllVersionData` leaves such
   * local versions out.
   */
  readonly #localEntry = $derived(
    this.#data?.local.find(({ id }) => id === this.#minecraftVersion),
  );
  readonly #loaderVersions = $derived(
    this.#loader === 'vanilla'
      ? []
      : (this.#modded.get(this.#loader)?.versionsByMinecraft.get(this.#minecraftVersion) ?? []),
  );
  /**
   * A chosen build that isn't in the list gives undefined, not another build. Without a choice,
   * the recommended build goes before the first: of 2.0 and a recommended 1.9, it is 1.9.
   */
  readonly #loaderEntry = $derived(
    this.#loaderVersionId
      ? this.#loaderVersions.find(({ id }) => id === this.#loaderVersionId)
      : (this.#loaderVersions.find(({ recommended }) => recommended) ?? this.#loaderVersions[0]),
  );

  /** What is to be installed; undefined until the choice is complete. */
  readonly entry: VersionEntry | ModdedVersionEntry | undefined = $derived.by(() => {
    if (this.#localEntry) return this.#localEntry;
    // There is no fallback to the plain game: without a matching build the entry stays undefined,
    // or the game would be installed without the chosen loader.
    if (this.#loader !== 'vanilla') return this.#loaderEntry;
    return this.#data?.vanilla.versions.find(({ id }) => id === this.#minecraftVersion);
  });

  readonly versionOptions: readonly SearchableSelectOption[] = $derived.by(() => {
    if (!this.#data) return [];
    // The chosen version stays listed even if its type is otherwise left out, so that the
    // selection has an option to show.
    const isListed = ({ id, type }: VersionEntry) =>
      this.showAll || type === 'release' || id === this.#minecraftVersion;
    const local = this.showAll ? this.#data.local : this.#localEntry ? [this.#localEntry] : [];
    const official = this.#data.vanilla.versions.filter(isListed);
    return [
      ...local.map(({ id }) => ({
        value: id,
        label: id,
        sublabel: m.new_instance_local(),
        group: m.new_instance_local(),
      })),
      ...official.map(({ id, type }) => ({
        value: id,
        label: id,
        sublabel: type in TYPE_NAMES ? TYPE_NAMES[type] : type,
        group: local.length > 0 ? m.new_instance_official() : undefined,
      })),
    ];
  });

  readonly loaderVersionOptions: readonly SearchableSelectOption[] = $derived(
    this.#loaderVersions.map(({ id, loader, recommended }) => ({
      value: id,
      label: recommended ? `${loader} ★` : loader,
      sublabel: recommended ? m.new_instance_recommended() : undefined,
    })),
  );

  get isLoading(): boolean {
    return this.#isLoading;
  }

  /** The versions of the game could not be fetched. */
  get isUnavailable(): boolean {
    return this.#isUnavailable;
  }

  get isLoaded(): boolean {
    return this.#data !== undefined;
  }

  get hasLocalVersions(): boolean {
    return (this.#data?.local.length ?? 0) > 0;
  }

  get minecraftVersion(): string {
    return this.#minecraftVersion;
  }

  /** Whether the chosen version exists only on this machine. Such a version takes no loader. */
  get isLocal(): boolean {
    return this.#localEntry !== undefined;
  }

  get loader(): GameType {
    return this.#loader;
  }

  get loaderName(): string {
    return LOADER_OPTIONS.find(({ id }) => id === this.#loader)?.name ?? this.#loader;
  }

  get loaderButtons(): readonly LoaderOption[] {
    return loaderButtonsFor(LOADER_OPTIONS, this.#modded, this.#minecraftVersion, this.#loader);
  }

  /** The versions of the chosen loader could not be fetched. */
  get isLoaderUnavailable(): boolean {
    return this.#modded.get(this.#loader)?.unavailable ?? false;
  }

  /**
   * The list has to be present and available before `supports` is asked, because that method also
   * returns true without one.
   */
  get hasLoaderVersions(): boolean {
    return (
      this.#loader !== 'vanilla' &&
      this.#minecraftVersion !== '' &&
      this.#modded.has(this.#loader) &&
      !this.isLoaderUnavailable &&
      this.supports(this.#loader)
    );
  }

  /** The user's choice, or else the recommended or first version. Empty if there is none. */
  get loaderVersionId(): string {
    return this.#loaderVersionId || (this.#loaderEntry?.id ?? '');
  }

  /** Also drops the loaded lists: call `load` afterwards. */
  reset({ minecraftVersion = '', loader = 'vanilla', loaderVersionId = '' }: Chosen = {}): void {
    // Makes a load that is still running outdated, so that its lists can't turn up after the
    // reset.
    this.#loads++;
    this.#data = undefined;
    this.#isLoading = false;
    this.#isUnavailable = false;
    this.showAll = false;
    this.#minecraftVersion = minecraftVersion;
    this.#loader = loader;
    this.#loaderVersionId = loaderVersionId;
  }

  async load(): Promise<void> {
    const load = ++this.#loads;
    this.#isLoading = true;
    let data: AllVersionData | undefined;
    try {
      // Rejects if the official or the local list fails. A loader's failure is only marked on that
      // loader, so the rest stays usable.
      data = await fetchAllVersionData();
    } catch (error) {
      console.error('Failed to load version data:', error);
    }
    // Without this check, a slow older request could overwrite newer lists or end the loading
    // state while the newer request is still running.
    if (load !== this.#loads) return;
    // A failed load also discards the lists of an earlier one.
    this.#data = data;
    this.#isUnavailable = data === undefined;
    this.#isLoading = false;
  }

  /** Also returns true while the loader's list of versions is missing. */
  supports(loader: GameType, minecraftVersion = this.#minecraftVersion): boolean {
    const data = this.#modded.get(loader);
    if (loader === 'vanilla' || !minecraftVersion || !data || data.unavailable) return true;
    return data.supportedVersions.includes(minecraftVersion);
  }

  /** If the loader doesn't support the version, chooses another of its family, or else vanilla. */
  chooseVersion(id: string): void {
    // Set before `isLocal` is read, which is derived from it.
    this.#minecraftVersion = id;
    this.#loaderVersionId = '';
    if (this.isLocal) {
      this.#loader = 'vanilla';
      return;
    }
    // Within the Fabric family the loader follows the version: from fabric, b1.7.3 leads to babric
    // if babric's list has it. If no member fits, this gives fabric, which the next check turns
    // down when its loaded list lacks the version.
    const wanted = isFabricFamily(this.#loader)
      ? fabricFamilyMemberFor(this.#modded, id)
      : this.#loader;
    // `supports` returns true for a loader without data, hence the check with `has`: before the
    // lists are loaded, the choice falls back to vanilla. A loader marked as unavailable passes
    // both checks and stays chosen.
    const isOffered = this.#modded.has(wanted) && this.supports(wanted, id);
    this.#loader = isOffered ? wanted : 'vanilla';
  }

  chooseLoader(loader: GameType): void {
    // Picking the current loader again keeps the chosen build. One that doesn't support the
    // version is ignored silently.
    if (loader === this.#loader || !this.supports(loader)) return;
    this.#loader = loader;
    this.#loaderVersionId = '';
  }

  chooseLoaderVersion(id: string): void {
    // Not checked against the list: with a loader chosen, an unknown id leaves `entry` undefined.
    this.#loaderVersionId = id;
  }

  get #modded(): ModdedVersions {
    return this.#data?.modded ?? NOTHING_LOADED;
  }
}
