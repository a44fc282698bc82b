import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';

type Fields = readonly (keyof InstanceRecord)[];

const TEXTS: Fields = [
  'name',
  'type',
  'versionId',
  'gameType',
  'minecraftVersion',
  'createdAt',
  'icon',
  'lastPlayed',
  'loaderVersion',
  'installedVersion',
  'javaComponent',
  'javaPath',
  'launcherVisibility',
  'envVars',
  'preLaunchCommand',
  'wrapperCommand',
  'postExitCommand',
];

/** How the values of fields are checked. A value that fails its check is dropped. */
const FITTING: readonly [Fields, (value: unknown) => boolean][] = [
  [TEXTS, isText],
  [['memoryMax'], Number.isFinite],
  [['playTime', 'sessionCount'], (value) => Number.isFinite(value) && (value as number) >= 0],
  [['jvmArgs', 'gameArgs', 'modLoaders'], (value) => Array.isArray(value) && value.every(isText)],
  [['resolution'], isFlat],
  [['modpackInfo'], (value) => isFlat(value) && isText(value.projectId)],
];

/**
 * Returns the record without broken values. A single broken value would keep pages from showing any
 * instance. Fields that can't be missing get a substitute.
 */
export function readRecordFields(stored: InstanceRecord): InstanceRecord {
  const record: Partial<InstanceRecord> = withoutEmptyFields(stored);
  for (const [fields, isFitting] of FITTING) {
    for (const field of fields) if (!isFitting(record[field])) delete record[field];
  }
  const { minecraftVersion, versionId } = record;
  return {
    ...(record as InstanceRecord),
    name: record.name || stored.id,
    type: record.type ?? 'custom',
    gameType: record.gameType ?? 'vanilla',
    versionId: versionId || minecraftVersion || '',
    minecraftVersion: minecraftVersion || versionId || '',
    createdAt: record.createdAt ?? new Date(0).toISOString(),
    playTime: record.playTime ?? 0,
    sessionCount: record.sessionCount ?? 0,
  };
}

export function withoutEmptyFields(record: InstanceRecord): InstanceRecord {
  const fields = Object.entries(record).filter(([, value]) => value != null);
  return Object.fromEntries(fields) as unknown as InstanceRecord;
}

/** Whether this is an object without objects in it: deeply nested ones can't be sent to a page. */
function isFlat(value: unknown): value is Record<string, unknown> {
  return (
    isJsonObject(value) &&
    Object.values(value).every((each) => typeof each !== 'object' || each === null)
  );
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}
