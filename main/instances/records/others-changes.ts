import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { withoutEmptyFields } from './record-fields.ts';

type Records = readonly InstanceRecord[];
type Field = keyof InstanceRecord;

/** The three states of the list that are merged. */
interface States {
  /** What the file held when it was last read or written here. */
  known: Records;
  ours: Records;
  /** What the file holds now. */
  theirs: Records;
}

/**
 * Returns `ours` with what others have changed in the file, or `ours` itself if nothing changed.
 * If both changed a field, ours counts. An instance that is gone from the file is removed. But if
 * it was changed here, still has its folder, or is built in, it is put back into the file.
 */
export function takeOverChanges(
  { known, ours, theirs }: States,
  hasFolder: (id: string) => boolean,
): Records {
  const before = byId(known);
  const there = byId(theirs);
  const here = byId(ours);
  const isRemoved = (record: InstanceRecord): boolean => {
    const old = before.get(record.id);
    return (
      old !== undefined &&
      !there.has(record.id) &&
      !isDefaultInstance(record) &&
      changedFields(old, record).length === 0 &&
      !hasFolder(record.id)
    );
  };
  const kept = ours
    .filter((record) => !isRemoved(record))
    .map((record) => withChanges(record, before.get(record.id), there.get(record.id)));
  // Instances that were deleted here are still in `before`, so they aren't added again.
  const added = theirs.filter(({ id }) => !before.has(id) && !here.has(id));
  const next = [...kept, ...added];
  const isSame = next.length === ours.length && next.every((record, i) => record === ours[i]);
  const isWhole = kept.every(({ id }) => there.has(id) || !before.has(id));
  return isSame && isWhole ? ours : next;
}

function withChanges(
  ours: InstanceRecord,
  known: InstanceRecord | undefined,
  theirs: InstanceRecord | undefined,
): InstanceRecord {
  if (!known || !theirs) return ours;
  const theirChanges = changedFields(known, theirs);
  if (theirChanges.length === 0) return ours;
  const ourChanges = changedFields(known, ours);
  const taken = theirChanges.filter((field) => !ourChanges.includes(field));
  if (taken.length === 0) return ours;
  const changes = Object.fromEntries(taken.map((field) => [field, theirs[field]]));
  return withoutEmptyFields({ ...ours, ...changes });
}

function changedFields(before: InstanceRecord, after: InstanceRecord): Field[] {
  const fields = new Set([...Object.keys(before), ...Object.keys(after)] as Field[]);
  // Compared as JSON, since some values are lists or objects.
  return [...fields].filter(
    (field) => JSON.stringify(before[field]) !== JSON.stringify(after[field]),
  );
}

function byId(records: Records): ReadonlyMap<string, InstanceRecord> {
  return new Map(records.map((record) => [record.id, record]));
}
