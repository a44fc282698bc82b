/** The ids with `id` moved to `index`; undefined if that changes nothing or isn't possible. */
export function moveId(ids: readonly string[], id: string, index: number): string[] | undefined {
  const from = ids.indexOf(id);
  if (from === -1 || index < 0 || index >= ids.length || index === from) return undefined;
  return ids.toSpliced(from, 1).toSpliced(index, 0, id);
}
