import type { Keybind, KeybindView } from '../../../../bridge/records/keybinds.ts';
import { api } from '../../../base/api.ts';
import { searchable } from '../../../base/formats/texts.ts';
import type { InstanceEdits } from '../instance-edits.svelte.ts';
import { keybindLabel, keyNameForEvent, mouseKeyName, UNBOUND_KEY } from './key-names.ts';
import { findKeybindConflicts } from './keybind-conflicts.ts';

export class KeybindEditor {
  readonly #edits: () => InstanceEdits;
  #view = $state.raw<KeybindView>();
  #isLoading = $state(true);
  /** The id of the binding that the next pressed key or mouse button is for. */
  #waitingId = $state<string>();
  search = $state('');

  readonly #labels = $derived(this.#view?.labels ?? {});
  readonly #bindings = $derived(this.#view?.bindings ?? []);

  readonly #conflicts = $derived(
    findKeybindConflicts([
      ...this.#bindings.map((binding) => ({
        id: binding.id,
        key: this.keyOf(binding),
        atDefault: this.isAtDefault(binding),
      })),
      // The default keys of mods are unknown, so their current keys count as defaults.
      ...this.foreign.map(({ id, currentKey }) => ({ id, key: currentKey, atDefault: true })),
    ]),
  );

  /** The bindings that the search finds, by category. */
  readonly groups = $derived.by(() => {
    const query = searchable(this.search);
    const isFound = ({ id }: Keybind) =>
      searchable(`${this.#labels[id] ?? ''} ${id}`).includes(query);
    const found = Map.groupBy(this.#bindings.filter(isFound), ({ category }) => category);
    return (this.#view?.categories ?? []).flatMap((category) => {
      const bindings = found.get(category);
      return bindings ? [{ category, bindings }] : [];
    });
  });

  constructor(edits: () => InstanceEdits) {
    this.#edits = edits;
  }

  get isLoading(): boolean {
    return this.#isLoading;
  }

  get isSupported(): boolean {
    return this.#view?.supported ?? false;
  }

  /** The game version whose keys are shown. */
  get basedOn(): string | undefined {
    return this.#view?.basedOn;
  }

  /** The bindings of mods. The player can see them here, but not change them. */
  get foreign(): KeybindView['foreign'] {
    return this.#view?.foreign ?? [];
  }

  get pendingCount(): number {
    return Object.keys(this.#edits().keybindChanges).length;
  }

  get areAllAtDefault(): boolean {
    return this.#bindings.every((binding) => this.isAtDefault(binding));
  }

  async load(instanceId: string): Promise<void> {
    try {
      this.#view = await api.instances.getKeybinds(instanceId);
    } catch (error) {
      console.error('Failed to load keybinds:', error);
    }
    this.#isLoading = false;
  }

  keyOf({ id, currentKey }: Keybind): string {
    return this.#edits().keybindChanges[id] ?? currentKey;
  }

  isAtDefault(binding: Keybind): boolean {
    return this.keyOf(binding) === binding.defaultKey;
  }

  isWaiting({ id }: Keybind): boolean {
    return id === this.#waitingId;
  }

  /** Returns the name of a binding or a category. */
  labelOf(id: string): string {
    return this.#labels[id] ?? id;
  }

  keyLabel(key: string): string {
    return keybindLabel(key, this.#labels);
  }

  /** The names of the bindings that conflict with this one. */
  conflictsOf(id: string): string | undefined {
    return this.#conflicts
      .get(id)
      ?.map((other) => this.labelOf(other))
      .join(', ');
  }

  toggleWaiting(binding: Keybind): void {
    this.#waitingId = this.isWaiting(binding) ? undefined : binding.id;
  }

  stopWaiting(): void {
    this.#waitingId = undefined;
  }

  setToDefault(binding: Keybind): void {
    this.#set(binding, binding.defaultKey);
  }

  setAllToDefault(): void {
    this.stopWaiting();
    this.#edits().keybindChanges = Object.fromEntries(
      this.#bindings
        .filter(({ currentKey, defaultKey }) => currentKey !== defaultKey)
        .map(({ id, defaultKey }) => [id, defaultKey]),
    );
  }

  /** Gives a pressed key to the waiting binding. Returns false if no binding waits for a key. */
  readonly takeKey = (event: KeyboardEvent): boolean => {
    const binding = this.#waiting();
    // Ignores repeats: Enter may still be held from choosing the binding.
    if (!binding || event.repeat) return binding !== undefined;
    const isUnbinding = event.code === 'Escape';
    const key = isUnbinding ? UNBOUND_KEY : keyNameForEvent(event, this.#view?.keys ?? []);
    if (key) this.#set(binding, key);
    return true;
  };

  /** Gives a pressed mouse button to the waiting binding. Returns whether that worked. */
  readonly takeMouse = ({ button }: PointerEvent): boolean => {
    const binding = this.#waiting();
    const key = mouseKeyName(button);
    if (!binding || !key) return false;
    this.#set(binding, key);
    return true;
  };

  #waiting(): Keybind | undefined {
    return this.#bindings.find((binding) => this.isWaiting(binding));
  }

  #set({ id, currentKey }: Keybind, key: string): void {
    this.stopWaiting();
    const { [id]: _, ...others } = this.#edits().keybindChanges;
    this.#edits().keybindChanges = key === currentKey ? others : { ...others, [id]: key };
  }
}
