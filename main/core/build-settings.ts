import { existsSync } from 'node:fs';
import path from 'node:path';
import { readAtLoad, readTextRecord } from '../base/start-files.ts';

/** Each setting with the environment variable that wins over the build file. */
const VARIABLES = {
  /** The application registered with Microsoft for the sign-in. */
  microsoftClientId: 'TARNWICK_MICROSOFT_CLIENT_ID',
  /** Used while the player has entered no key of their own. */
  curseforgeApiKey: 'TARNWICK_CURSEFORGE_API_KEY',
  analyticsMeasurementId: 'TARNWICK_ANALYTICS_MEASUREMENT_ID',
  analyticsApiSecret: 'TARNWICK_ANALYTICS_API_SECRET',
  updaterPassPhrase: 'TARNWICK_UPDATER_PASS_PHRASE',
  /** The public half of the key that signs releases. */
  releaseKey: 'TARNWICK_RELEASE_KEY',
  discordApplicationId: 'TARNWICK_DISCORD_APPLICATION_ID',
  /** The reverse-domain identifier by which the system knows the program. */
  applicationId: 'TARNWICK_APPLICATION_ID',
  /** The maker's web domain, told to services that want to know who calls. */
  makerDomain: 'TARNWICK_MAKER_DOMAIN',
} as const;

export type BuildSettings = Record<keyof typeof VARIABLES, string>;

const NAMES = Object.keys(VARIABLES) as (keyof typeof VARIABLES)[];

const BUILD_SETTINGS_FILE = path.join(import.meta.dirname, '..', '..', 'build-settings.json');

export function readBuildSettings(file: string, env: NodeJS.ProcessEnv): BuildSettings {
  const stored = existsSync(file) ? readTextRecord(file, NAMES) : {};
  const entries = NAMES.map((name) => [name, env[VARIABLES[name]] ?? stored[name] ?? '']);
  return Object.fromEntries(entries) as BuildSettings;
}

/** Keys and identifiers of this build. Where one is empty, the feature that needs it is off. */
export const buildSettings: Readonly<BuildSettings> = readAtLoad(
  () => readBuildSettings(BUILD_SETTINGS_FILE, process.env),
  Object.fromEntries(NAMES.map((name) => [name, ''])) as BuildSettings,
);
