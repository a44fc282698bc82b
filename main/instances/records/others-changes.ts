import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { withoutEmptyFields } from './record-fields.ts';

type Records = readonly InstanceRecord[];
type Field = keyof InstanceRecord;

/** A three-way merge of the list's states. */
interface States {
  /** What the file held when it was last read or written here. */
  known: Records;
  ours: Records;
  /** What the file holds now. */
  theirs: Records;
}

/**
 * `ours` with what others have changed in the file, field by field; `ours` itself when that is nothing.
 * Where both have changed something, ours stays. An instance that is missing there goes only if it is
 * unchanged here, its folder is gone, and it isn't built in. Otherwise it is written there again.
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
  // An instance that was known, and is missing in `ours`, was deleted here.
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
  // As text, since the file knows no fields without a value.
  return [...fields].filter(
    (field) => JSON.stringify(before[field]) !== JSON.stringify(after[field]),
  );
}

function byId(records: Records): ReadonlyMap<string, InstanceRecord> {
  return new Map(records.map((record) => [record.id, record]));
}
