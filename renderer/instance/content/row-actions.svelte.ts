/*
 * Switches, deletes and updates the installed content of one instance, for single rows and for the
 * list as a whole. A deletion either runs at once or leaves its item in `toDelete`, where it waits
 * until `confirmDelete` or `keep` empties that slot. Updates of one row and of the whole list meet
 * in `#apply`. Requests to switch, delete or update end without effect while `isLocked` returns
 * true.
 */
import type { ContentItem, ModUpdate } from '../../../bridge/records/content.ts';
import { pathWhen } from '../../../bridge/switched-off.ts';
import { fileFailureText } from '../../base/file-failure-text.ts';
import { toastFailure } from '../../base/toasts/toast-store.svelte.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { m } from '../../messages/messages.ts';
import { applyUpdates } from './apply-updates.ts';
import { askAboutDependents } from './ask-about-dependents.ts';
import type { ContentSelection } from './content-selection.svelte.ts';
import type { InstalledList } from './installed-list.svelte.ts';

/** What the buttons of a row do, and what "Update all" does. */
export class RowActions {
  /** The item that the user is asked about. */
  #toDelete = $state.raw<ContentItem | null>(null);
  /** The files that are being deleted. */
  readonly #deleting = new Set<string>();
  readonly #instanceId: string;
  readonly #list: InstalledList;
  readonly #selection: ContentSelection;
  readonly #isLocked: () => boolean;

  constructor(
    instanceId: string,
    {
      list,
      selection,
      isLocked,
    }: {
      list: InstalledList;
      selection: ContentSelection;
      isLocked: () => boolean;
    },
  ) {
    this.#instanceId = instanceId;
    this.#list = list;
    this.#selection = selection;
    this.#isLocked = isLocked;
  }

  readonly updatingPaths: ReadonlySet<string> = $derived.by(
    () => contentStore.updatingPaths.get(this.#instanceId) ?? new Set(),
  );

  get toDelete(): ContentItem | null {
    return this.#toDelete;
  }

  async toggle(item: ContentItem): Promise<void> {
    if (this.#isLocked()) return;
    if (item.enabled && (await askAboutDependents('disable', [item])) === 'refused') return;
    // Read before the switch, because switching changes the path under which the item is selected.
    // Afterwards the new path is selected: `item` still holds the old state, so `!item.enabled` is
    // the new one.
    const isSelected = this.#selection.has(item);
    const answer = await contentStore.toggleMod(this.#instanceId, item);
    if (!answer.success) {
      tellFailure(m.mods_switch_failed({ name: item.name }), answer.error);
    } else if (isSelected) this.#selection.add(pathWhen(!item.enabled, item.filePath));
  }

  /** `isSure` skips the question, except for a world: what was played there can't be got back. */
  async delete(item: ContentItem, { isSure }: { isSure: boolean }): Promise<void> {
    if (this.#isLocked()) return;
    if (item.contentType === 'world') {
      this.#toDelete = item;
      return;
    }
    const answer = await askAboutDependents('delete', [item]);
    if (answer === 'refused') return;
    // Accepting the question about dependents counts as the confirmation, so nobody is asked twice
    // about one item. With any other answer that isn't a refusal, `isSure` decides.
    if (answer === 'accepted' || isSure) await this.#remove(item);
    else this.#toDelete = item;
  }

  keep(): void {
    this.#toDelete = null;
  }

  async confirmDelete(): Promise<void> {
    const item = this.#toDelete;
    // Cleared before the deletion is awaited, so a second confirmation meanwhile finds null and
    // does nothing.
    this.#toDelete = null;
    if (item) await this.#remove(item);
  }

  async update({ filePath }: ContentItem): Promise<void> {
    const update = this.#list.updates.get(filePath);
    // A row without a known update, or one whose update is still running, is left alone.
    if (update && !this.updatingPaths.has(filePath)) await this.#apply([update], { isAll: false });
  }

  async updateAll(): Promise<void> {
    // One update still running, of whichever row, is enough to hold back the whole batch.
    if (this.updatingPaths.size > 0) return;
    await this.#apply([...this.#list.updates.values()], { isAll: true });
  }

  async #apply(updates: readonly ModUpdate[], { isAll }: { isAll: boolean }): Promise<void> {
    if (this.#isLocked()) return;
    const { name, icon } = instancesStore.getById(this.#instanceId) ?? {};
    await applyUpdates(this.#instanceId, updates, { name, icon, isAll });
  }

  async #remove(item: ContentItem): Promise<void> {
    const { filePath } = item;
    // A second request would delete another copy of the same mod, if there is one.
    if (this.#deleting.has(filePath)) return;
    this.#deleting.add(filePath);
    const answer = await contentStore.removeMod(this.#instanceId, item);
    // Released after a failed answer too, so that the same file can be tried again.
    this.#deleting.delete(filePath);
    if (!answer.success) tellFailure(m.common_delete_failed(), answer.error);
  }
}

function tellFailure(title: string, reason: string): void {
  toastFailure(title, fileFailureText(new Error(reason)));
}
