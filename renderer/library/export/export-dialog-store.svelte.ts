import { SvelteMap } from 'svelte/reactivity';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ExportBlockReason, ExportCandidate } from '../../../bridge/records/pack-export.ts';
import { api } from '../../base/api.ts';

/** Which instance is made into a pack, and what goes into it. */
export class ExportDialogStore {
  #instance = $state.raw<InstanceRecord | null>(null);
  #isLoading = $state(false);
  #reason = $state<ExportBlockReason | null>(null);
  #candidates = $state.raw<readonly ExportCandidate[]>([]);
  /** By path. */
  readonly #selected = new SvelteMap<string, boolean>();
  /** Counts how often the dialog was opened, to ignore late answers for an earlier opening. */
  #openings = 0;

  /** The pack's name and its own version, which isn't the game's. */
  name = $state('');
  version = $state('');
  icon = $state<string | null>(null);

  get isOpen(): boolean {
    return this.#instance !== null;
  }

  get instance(): InstanceRecord | null {
    return this.#instance;
  }

  get loading(): boolean {
    return this.#isLoading;
  }

  get reason(): ExportBlockReason | null {
    return this.#reason;
  }

  get exportable(): boolean {
    return this.#reason === null;
  }

  /** The folders of the instance, with what is directly in them. */
  get candidates(): readonly ExportCandidate[] {
    return this.#candidates;
  }

  get allChecked(): boolean {
    return this.#candidates.length > 0 && this.#candidates.every((node) => this.isChecked(node));
  }

  get someChecked(): boolean {
    return !this.allChecked && this.hasSelection;
  }

  /** One path for a folder that is selected whole, otherwise one for each selected entry in it. */
  get selectedPaths(): string[] {
    return this.#candidates
      .flatMap((node) =>
        this.isChecked(node) ? node : (node.children ?? []).filter(this.isChecked),
      )
      .map(({ path }) => path);
  }

  get hasSelection(): boolean {
    return this.selectedPaths.length > 0;
  }

  /** In bytes. Tracked files don't count: the pack only says where to download them. */
  get selectedSize(): number {
    return this.#candidates
      .flatMap((node) => (hasChildren(node) ? node.children : node))
      .filter((node) => !node.tracked && this.isChecked(node))
      .reduce((total, { size }) => total + size, 0);
  }

  async open(instance: InstanceRecord): Promise<void> {
    const opening = ++this.#openings;
    this.#instance = instance;
    this.#isLoading = true;
    this.#reason = null;
    this.#showCandidates([]);
    this.name = instance.name;
    this.version = '1.0.0';
    this.icon = instance.icon ?? null;

    let reason: ExportBlockReason | null;
    let candidates: readonly ExportCandidate[] = [];
    try {
      const preview = await api.instances.exportTarnpackPreview(instance.id);
      reason = preview.exportable ? null : (preview.reason ?? 'not_found');
      candidates = preview.candidates;
    } catch (error) {
      console.error('What an export could hold is unknown:', error);
      reason = 'not_found';
    }
    if (opening !== this.#openings || !this.isOpen) return;
    this.#reason = reason;
    this.#showCandidates(candidates);
    this.#isLoading = false;
  }

  close(): void {
    this.#instance = null;
  }

  readonly isChecked = (node: ExportCandidate): boolean =>
    hasChildren(node)
      ? node.children.every(this.isChecked)
      : (this.#selected.get(node.path) ?? false);

  /** Whether some, but not all, of the folder is selected. */
  isIndeterminate(node: ExportCandidate): boolean {
    const count = this.checkedChildCount(node);
    return count > 0 && count < node.children!.length;
  }

  checkedChildCount({ children = [] }: ExportCandidate): number {
    return children.filter(this.isChecked).length;
  }

  /** Selects or deselects a file, or a folder with all that it holds. */
  toggleCandidate(node: ExportCandidate, isSelected: boolean): void {
    this.#selected.set(node.path, isSelected);
    for (const child of node.children ?? []) this.toggleCandidate(child, isSelected);
  }

  toggleAll(isSelected: boolean): void {
    for (const node of this.#candidates) this.toggleCandidate(node, isSelected);
  }

  #showCandidates(candidates: readonly ExportCandidate[]): void {
    this.#candidates = candidates;
    this.#selected.clear();
    for (const { path, defaultChecked, children = [] } of candidates) {
      this.#selected.set(path, defaultChecked);
      for (const child of children) {
        this.#selected.set(child.path, defaultChecked && child.defaultChecked);
      }
    }
  }
}

function hasChildren(
  node: ExportCandidate,
): node is ExportCandidate & { children: ExportCandidate[] } {
  return (node.children?.length ?? 0) > 0;
}

export const exportDialogStore = new ExportDialogStore();
