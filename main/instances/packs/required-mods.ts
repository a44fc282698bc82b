import type { PackFile } from './modpack.ts';
import type { PackedInstance } from './packed-instance.ts';

/**
 * Switches on the optional mods that mods in use require. Packs often mark even required libraries
 * as optional.
 */
export function switchOnRequired(files: readonly PackFile[], instance: PackedInstance): PackFile[] {
  const mods = files.filter(({ contentType }) => contentType === 'mod');
  // The player may have switched on an optional mod.
  const inUse = new Set(mods.filter((mod) => mod.enabled || instance.placeOf(mod) === mod.path));
  const players = instance.playersChoice.filter(
    ({ contentType, enabled }) => contentType === 'mod' && enabled,
  );
  const dependents = [...players, ...[...inUse].map(({ version }) => version)];
  const needs = dependents.flatMap((each) => each?.dependencies ?? []);
  const required = new Set<PackFile>();
  for (const { type, projectId } of needs) {
    if (type !== 'required' || !projectId) continue;
    const copies = mods.filter((mod) => mod.projectId === projectId);
    // The game refuses to load two copies of a mod.
    if (copies.some((mod) => inUse.has(mod))) continue;
    // An optional mod stays off if a mod in use excludes it, even if another mod requires it.
    const missing = copies.find((mod) => mod.isOptional && !isExcluded(mod, inUse));
    if (!missing) continue;
    inUse.add(missing);
    required.add(missing);
    needs.push(...(missing.version?.dependencies ?? []));
  }
  return files.map((file) => (required.has(file) ? { ...file, enabled: true } : file));
}

/** Many mods exclude only a single version of another mod, such as one with a fault. */
function isExcluded({ projectId, versionId }: PackFile, inUse: ReadonlySet<PackFile>): boolean {
  return [...inUse].some(({ version }) =>
    version?.dependencies.some(
      (each) =>
        each.type === 'incompatible' &&
        (each.versionId ? each.versionId === versionId : each.projectId === projectId),
    ),
  );
}
