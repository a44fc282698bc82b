import { takesContent } from '../../../bridge/game-types.ts';
import {
  CONTENT_PLATFORMS,
  type ContentItem,
  type ContentType,
} from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { pathWhen } from '../../../bridge/switched-off.ts';
import { searchable } from '../../base/formats/texts.ts';
import { contentMismatch } from '../../discover/compatibility.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import { contentUpdatesStore } from '../../discover/content-updates-store.svelte.ts';
import { INSTALLED_TYPES, type InstalledType, type InstalledView } from './content-types.ts';

export type ListSection = 'modpack' | 'user';

/** What the content tab shows of the installed content, and in which order. */
export class InstalledList {
  /** An empty list stands for all types. */
  chosenTypes = $state.raw<readonly InstalledType[]>([]);
  searchText = $state('');
  /** Ignored unless both sections have items. */
  collapsed = $state.raw<Readonly<Record<ListSection, boolean>>>({ modpack: false, user: false });

  readonly #instance: () => InstanceRecord | undefined;

  constructor(instance: () => InstanceRecord | undefined) {
    this.#instance = instance;
  }

  /** From a file's path to its newer version. */
  readonly updates = $derived.by(() => {
    const updates = contentUpdatesStore.modUpdates.get(this.#instance()?.id ?? '') ?? [];
    return new Map(updates.map((update) => [update.mod.filePath, update]));
  });

  readonly counts: Readonly<Record<InstalledType, number>> = $derived.by(() => {
    const counts = { mod: 0, resourcepack: 0, shader: 0, datapack: 0 };
    for (const { contentType } of contentStore.installedContent) {
      if (contentType in counts) counts[contentType as InstalledType]++;
    }
    return counts;
  });

  readonly view: InstalledView = $derived(
    this.chosenTypes.length === 1 ? this.chosenTypes[0]! : 'all',
  );

  /** The instance can't load any of the chosen types. */
  readonly isUnsupported = $derived(
    this.chosenTypes.length > 0 && this.chosenTypes.every((type) => this.isRestricted(type)),
  );

  readonly hasMods = $derived(
    !this.isRestricted('mod') &&
      (this.chosenTypes.length === 0 || this.chosenTypes.includes('mod')),
  );

  /** The items of the chosen types, before the search. */
  readonly typedItems: readonly ContentItem[] = $derived.by(() => {
    const types: readonly ContentType[] = this.chosenTypes;
    const items = contentStore.installedContent;
    return types.length === 0
      ? items
      : items.filter(({ contentType }) => types.includes(contentType));
  });

  /** Items with a newer version and mods that don't fit the instance come first. */
  readonly #ordered = $derived.by(() => {
    const instance = this.#instance();
    const needsAttention = (item: ContentItem) =>
      this.updates.has(item.filePath) ||
      (instance !== undefined && mismatchOf(item, instance) !== undefined);
    const [urgent, others]: [ContentItem[], ContentItem[]] = [[], []];
    for (const item of this.typedItems) (needsAttention(item) ? urgent : others).push(item);
    return [...urgent, ...others].map((item) => ({ item, text: searchableText(item) }));
  });

  readonly items: readonly ContentItem[] = $derived.by(() => {
    const wanted = searchable(this.searchText);
    return this.#ordered.filter(({ text }) => text.includes(wanted)).map(({ item }) => item);
  });

  readonly isLinked = $derived(contentStore.modpackLink?.status === 'linked');

  readonly sections: Readonly<Record<ListSection, readonly ContentItem[]>> = $derived.by(() => {
    const isOfPack = ({ origin }: ContentItem) => this.isLinked && origin === 'modpack';
    return {
      modpack: this.items.filter(isOfPack),
      user: this.items.filter((item) => !isOfPack(item)),
    };
  });

  readonly hasSections = $derived(
    this.sections.modpack.length > 0 && this.sections.user.length > 0,
  );

  /** The items that have a row: those of a closed section have none. */
  readonly shownItems: readonly ContentItem[] = $derived.by(() => {
    const { modpack, user } = this.sections;
    if (!this.hasSections) return [...modpack, ...user];
    return [...(this.collapsed.modpack ? [] : modpack), ...(this.collapsed.user ? [] : user)];
  });

  /** Rows name their platform only if there are items from several. */
  readonly hasSeveralSources = $derived(
    CONTENT_PLATFORMS.every((platform) =>
      this.typedItems.some(({ source }) => source === platform),
    ),
  );

  readonly #enabledPaths = $derived(
    new Set(
      contentStore.installedContent.flatMap(({ enabled, filePath }) => (enabled ? [filePath] : [])),
    ),
  );

  /** Returns the key of an item's row. It stays the same when the item is switched on or off. */
  keyOf({ enabled, filePath }: ContentItem): string {
    const enabledPath = pathWhen(true, filePath);
    // An enabled copy may have that path already.
    return enabled || this.#enabledPaths.has(enabledPath) ? filePath : enabledPath;
  }

  /**
   * Whether the instance can't load this type, according to its record. If the instance holds mods,
   * the record may be wrong, so no type is restricted.
   */
  isRestricted(type: InstalledType): boolean {
    const instance = this.#instance();
    return instance !== undefined && !takesContent(instance, type) && this.counts.mod === 0;
  }

  toggleType(type: InstalledType): void {
    const chosen = this.chosenTypes;
    this.chosenTypes = INSTALLED_TYPES.filter((each) => chosen.includes(each) !== (each === type));
  }

  toggleSection(section: ListSection): void {
    this.collapsed = { ...this.collapsed, [section]: !this.collapsed[section] };
  }
}

/** Returns why a mod doesn't fit the instance; undefined if it fits, and for other content. */
export function mismatchOf(
  { contentType, gameVersions, loaders }: ContentItem,
  instance: InstanceRecord,
): ReturnType<typeof contentMismatch> {
  if (contentType !== 'mod') return undefined;
  return contentMismatch(instance, contentType, gameVersions, loaders);
}

function searchableText({ name, filename, author = '' }: ContentItem): string {
  return searchable([name, filename, author].join('\n'));
}
