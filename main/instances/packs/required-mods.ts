import type { PackFile } from './modpack.ts';
import type { PackedInstance } from './packed-instance.ts';

/**
 * Switches on what mods in use can't do without: the tools that make packs call every library
 * optional.
 */
export function switchOnRequired(files: readonly PackFile[], instance: PackedInstance): PackFile[] {
  const mods = files.filter(({ contentType }) => contentType === 'mod');
  // The player may have chosen an optional one.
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
    // The game refuses two of them.
    if (copies.some((mod) => inUse.has(mod))) continue;
    // Of mods that exclude each other, the author has chosen one.
    const missing = copies.find((mod) => mod.isOptional && !isExcluded(mod, inUse));
    if (!missing) continue;
    inUse.add(missing);
    required.add(missing);
    needs.push(...(missing.version?.dependencies ?? []));
  }
  return files.map((file) => (required.has(file) ? { ...file, enabled: true } : file));
}

/** Many exclude only a single version, such as one with a fault. */
function isExcluded({ projectId, versionId }: PackFile, inUse: ReadonlySet<PackFile>): boolean {
  return [...inUse].some(({ version }) =>
    version?.dependencies.some(
      (each) =>
        each.type === 'incompatible' &&
        (each.versionId ? each.versionId === versionId : each.projectId === projectId),
    ),
  );
}
