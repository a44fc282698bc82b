import { UNBOUND_KEY } from './key-names.ts';

export interface KeybindConflictEntry {
  id: string;
  key: string;
  /** Two bindings at their defaults don't conflict: the game itself gives some the same key. */
  atDefault: boolean;
}

/** Returns a map from a binding's id to the ids of the bindings that conflict with it. */
export function findKeybindConflicts(
  entries: readonly KeybindConflictEntry[],
): ReadonlyMap<string, readonly string[]> {
  const bound = entries.filter(({ key }) => key !== UNBOUND_KEY);
  const conflicts = new Map<string, string[]>();
  for (const group of Map.groupBy(bound, ({ key }) => key).values()) {
    for (const entry of group) {
      const others = group.filter(
        (other) => other !== entry && !(other.atDefault && entry.atDefault),
      );
      if (others.length > 0)
        conflicts.set(
          entry.id,
          others.map(({ id }) => id),
        );
    }
  }
  return conflicts;
}
