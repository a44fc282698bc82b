import { FEATURE_FLAGS } from '../../bridge/feature-flags.ts';
import type { AppSettings, SettingsChange } from '../../bridge/records/settings.ts';
import { isJsonObject } from '../base/files/json-backup.ts';

/** Settings from a file. Keys that this version doesn't know are kept for a newer one. */
export function settingsFromFile(
  stored: Record<string, unknown>,
  defaults: AppSettings,
): AppSettings {
  return {
    ...defaults,
    // A file without this key comes from an earlier version: its user needs no welcome.
    welcomeCompleted: true,
    ...stored,
    defaultOptions: { ...defaults.defaultOptions, ...recordOf(stored.defaultOptions) },
    featureFlags: knownFlags(stored.featureFlags),
    javaSourceOverrides: knownSources(stored.javaSourceOverrides),
  };
}

/** The flags after a change: a boolean is stored, anything else resets the flag to its default. */
export function changedFlags(
  flags: AppSettings['featureFlags'],
  change: SettingsChange['featureFlags'],
): AppSettings['featureFlags'] {
  return knownFlags({ ...flags, ...recordOf(change) });
}

function recordOf(value: unknown): Record<string, unknown> {
  return isJsonObject(value) ? value : {};
}

function knownFlags(stored: unknown): AppSettings['featureFlags'] {
  const flags = recordOf(stored);
  return Object.fromEntries(
    FEATURE_FLAGS.flatMap(({ id }) => {
      const value = flags[id];
      return typeof value === 'boolean' ? [[id, value]] : [];
    }),
  );
}

function knownSources(stored: unknown): AppSettings['javaSourceOverrides'] {
  const isKnown = ([major, source]: [string, unknown]): boolean =>
    /^\d+$/.test(major) && (source === 'mojang' || source === 'temurin' || source === 'zulu');
  return Object.fromEntries(
    Object.entries(recordOf(stored)).filter(isKnown),
  ) as AppSettings['javaSourceOverrides'];
}
