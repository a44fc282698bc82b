/*
 * Changes the selected content of one instance in bulk: switches it on or off, copies it to
 * another instance or deletes it. Copying and deleting usually take two calls, one that opens a
 * question and one that carries it out, while switching takes one. The changes meet in `#run`,
 * which lets one request run at a time and hands its result to `#report`. That shows a toast and,
 * after a partial success, trims the shared selection to what failed, so that the user can try
 * those items again.
 */
import { BackEndError } from '../../../bridge/client.ts';
import type { ContentItem } from '../../../bridge/records/content.ts';
import type { BulkContentResult } from '../../../bridge/records/content-changes.ts';
import { fileFailureText } from '../../base/file-failure-text.ts';
import {
  LONG_TOAST_DURATION_MS,
  toastDone,
  toastFailure,
  toastStore,
} from '../../base/toasts/toast-store.svelte.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import { tellMissingShaderMod } from '../../discover/install/tell-missing-shader-mod.ts';
import { leaveOutUnsupported } from '../../discover/leave-out-unsupported.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { m } from '../../messages/messages.ts';
import { askAboutDependents } from './ask-about-dependents.ts';
import type { ContentSelection } from './content-selection.svelte.ts';

export type BulkAction = 'enable' | 'disable' | 'copy' | 'delete';

/** Applies one action at a time to all selected items, and tells the user how that went. */
export class BulkChanges {
  /**
   * Set while a request runs; `#canChange` refuses further actions until it is null again.
   */
  #busy = $state<BulkAction | null>(null);
  /** The action whose dialog is open. */
  #question = $state<'delete' | 'copy' | null>(null);
  readonly #instanceId: string;
  readonly #selection: ContentSelection;
  readonly #isLocked: () => boolean;

  constructor(instanceId: string, selection: ContentSelection, isLocked: () => boolean) {
    this.#instanceId = instanceId;
    this.#selection = selection;
    this.#isLocked = isLocked;
  }

  get busy(): BulkAction | null {
    return this.#busy;
  }

  get question(): 'delete' | 'copy' | null {
    return this.#question;
  }

  closeQuestion(): void {
    this.#question = null;
  }

  async setEnabled(enabled: boolean): Promise<void> {
    // Items already in the wanted state are left out. If that leaves none, `#canChange` ends the
    // call without a request.
    const items = this.#selection.items.filter((item) => item.enabled !== enabled);
    if (!this.#canChange(items)) return;
    // Switching items on takes nothing away from others, so only disabling asks.
    if (!enabled && (await askAboutDependents('disable', items)) === 'refused') return;
    await this.#run(enabled ? 'enable' : 'disable', items, {
      request: () => contentStore.setContentEnabledBulk(this.#instanceId, items, enabled),
      title: enabled ? m.content_bulk_enabled_toast : m.content_bulk_disabled_toast,
    });
  }

  /** Asks whether to delete the selected items, and warns if other content needs them. */
  async askToDelete(): Promise<void> {
    const { items } = this.#selection;
    if (!this.#canChange(items)) return;
    // "refused" matches neither branch, so nothing happens. After "accepted" the user has already
    // agreed once, so the items go without the second dialog.
    const answer = await askAboutDependents('delete', items);
    if (answer === 'accepted') await this.#delete(items);
    else if (answer === 'unneeded') this.#question = 'delete';
  }

  async delete(): Promise<void> {
    this.#question = null;
    await this.#delete(this.#selection.items);
  }

  askWhereToCopy(): void {
    if (this.#canChange(this.#selection.items)) this.#question = 'copy';
  }

  async copyTo(targetId: string): Promise<void> {
    this.#question = null;
    const { items: selected } = this.#selection;
    // If the target supports none of the items, this list is empty and `#run` returns undefined
    // without a request.
    const items = leaveOutUnsupported(targetId, selected, ({ contentType }) => contentType);
    const { name: instance = '', directory } = instancesStore.getById(targetId) ?? {};
    const result = await this.#run('copy', items, {
      request: () => contentStore.copyContentToInstance(this.#instanceId, targetId, items),
      title: ({ count }) => m.content_bulk_copied_toast({ count, instance }),
      folder: directory,
    });
    if (result?.ok && items.some(({ contentType }) => contentType === 'shader')) {
      void tellMissingShaderMod(targetId);
    }
    const count = result?.skipped?.length;
    if (!count) return;
    const title = m.content_bulk_skipped_existing({ count });
    toastStore.push({ icon: 'alert-triangle', tone: 'info', title });
  }

  async #delete(items: readonly ContentItem[]): Promise<void> {
    await this.#run('delete', items, {
      request: () => contentStore.removeContentBulk(this.#instanceId, items),
      title: m.content_bulk_deleted_toast,
    });
  }

  #canChange(items: readonly ContentItem[]): boolean {
    return items.length > 0 && this.#busy === null && !this.#isLocked();
  }

  async #run(
    action: BulkAction,
    items: readonly ContentItem[],
    {
      request,
      title,
      folder,
    }: {
      request: () => Promise<BulkContentResult>;
      /** Returns the notice's title; `count` is the number of changed items. */
      title: (params: { count: number }) => string;
      /** The folder of the instance that items are copied to. */
      folder?: string | undefined;
    },
  ): Promise<BulkContentResult | undefined> {
    // Checked again, since a dialog may have been open after the caller's own check. Nothing is
    // awaited between here and setting `#busy`, so two calls can't both pass.
    if (!this.#canChange(items)) return undefined;
    this.#busy = action;
    // If the request throws, `#busy` is still reset, the error goes on to the caller and `#report`
    // is not reached.
    try {
      const result = await request();
      this.#report(result, title({ count: result.ok }), folder);
      return result;
    } finally {
      this.#busy = null;
    }
  }

  /** Tells the user how the action went, and unselects the items for which it worked. */
  #report({ ok, failed, errorCode }: BulkContentResult, title: string, folder?: string): void {
    if (errorCode === 'instance_running') {
      toastFailure(m.content_bulk_instance_running());
    } else if (errorCode || (ok === 0 && failed.length > 0)) {
      // With an `errorCode`, `failed` may be empty, and the toast then gives no reason. The
      // selection stays as it was.
      const [first] = failed;
      const reason = first && fileFailureText(new BackEndError(first.error, first.code), folder);
      toastFailure(m.content_bulk_failed_toast(), reason, LONG_TOAST_DURATION_MS);
    } else if (failed.length === 0) {
      // Also reached with `ok` at 0 if nothing failed, for example when a copy skipped every item.
      this.#selection.clear();
      toastDone(title);
    } else {
      const names = new Set(failed.map(({ filename }) => filename));
      this.#selection.keep(({ filename }) => names.has(filename));
      toastFailure(title, m.content_bulk_partial_toast({ ok, failed: failed.length }));
    }
  }
}
