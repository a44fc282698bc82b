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

/** What all code that uses the fields relies on. */
const FITTING: readonly [Fields, (value: unknown) => boolean][] = [
  [TEXTS, isText],
  [['memoryMax'], Number.isFinite],
  [['playTime', 'sessionCount'], (value) => Number.isFinite(value) && (value as number) >= 0],
  [['jvmArgs', 'gameArgs', 'modLoaders'], (value) => Array.isArray(value) && value.every(isText)],
  [['resolution'], isFlat],
  [['modpackInfo'], (value) => isFlat(value) && isText(value.projectId)],
];

/**
 * A record without values that nobody could use: one of them would keep pages from showing any
 * instance. What can't be missing gets a substitute; a wrong version can be changed by the player.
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

/** A field without a value is left out, in the file as for the pages. */
export function withoutEmptyFields(record: InstanceRecord): InstanceRecord {
  const fields = Object.entries(record).filter(([, value]) => value != null);
  return Object.fromEntries(fields) as unknown as InstanceRecord;
}

/** Lists within lists can be too deep to be sent to a page. */
function isFlat(value: unknown): value is Record<string, unknown> {
  return (
    isJsonObject(value) &&
    Object.values(value).every((each) => typeof each !== 'object' || each === null)
  );
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}
