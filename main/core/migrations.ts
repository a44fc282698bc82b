import { existsSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { isDefaultInstance } from '../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../bridge/records/instances.ts';
import { removeFileSync } from '../base/files/held-files.ts';
import { isJsonObject } from '../base/files/json-backup.ts';
import { isVersionName } from '../base/files/names.ts';
import { createLogger } from '../base/log.ts';
import { platformInfo } from '../base/platform-info.ts';
import { isCopyBrokenOff } from './broken-off-copy.ts';
import { applyLoginItem } from './login-item.ts';
import {
  ACCOUNTS_FILE,
  CUSTOM_CLIENTS_MARKER_FILE,
  INSTANCES_DIR,
  INSTANCES_FILE,
  LEGACY_ANALYTICS_ID_FILE,
  VERSIONS_DIR,
} from './paths.ts';
import { appSettings, saveSettings, settingsStore } from './settings.ts';

const log = createLogger('Migrations');

/** What the migrations need of the versions of the game. */
export interface VersionFolders {
  versionJsonPath(versionId: string): string | undefined;
  isVersionManaged(versionId: string): boolean;
  markVersionManaged(versionId: string): void | Promise<void>;
}

/**
 * Updates files and settings that earlier versions of the launcher wrote. A migration that fails
 * is tried again at the next start.
 */
export async function runMigrations(versions: VersionFolders): Promise<void> {
  for (const { id, run } of MIGRATIONS) {
    try {
      await run(versions);
    } catch (error) {
      log.warn(`Migration "${id}" failed:`, error);
    }
  }
}

interface Migration {
  id: string;
  run: (versions: VersionFolders) => void | Promise<void>;
}

const MIGRATIONS: Migration[] = [
  { id: 'analytics-client-id', run: adoptAnalyticsId },
  { id: 'auto-launch-minimized', run: keepStartingInTray },
  { id: 'custom-clients-backfill', run: markPresentVersions },
  { id: 'dedicated-gpu-linux', run: preferDedicatedGpuOnLinux },
  { id: 'welcome-completed-backfill', run: skipWelcomeOfKnownUsers },
  { id: 'curseforge-key-encryption', run: () => settingsStore.removeClearSecrets() },
];

/** The id had a file of its own before it moved into the settings. */
function adoptAnalyticsId(): void {
  if (!existsSync(LEGACY_ANALYTICS_ID_FILE)) return;
  const legacy = readJson(LEGACY_ANALYTICS_ID_FILE);
  if (isJsonObject(legacy) && typeof legacy.clientId === 'string') {
    settingsStore.adoptAnalyticsClientId(legacy.clientId);
  }
  removeFileSync(LEGACY_ANALYTICS_ID_FILE);
}

/** Earlier versions always started in the tray at login. For their users, this stays as it was. */
function keepStartingInTray(): void {
  // Looks at the keys that the file had when loaded: a save may have added missing ones since.
  if (!appSettings.autoLaunch || settingsStore.storedKeys.has('autoLaunchMinimized')) return;
  appSettings.autoLaunchMinimized = true;
  saveSettings();
  applyLoginItem();
}

/**
 * Marks all installed game versions as the launcher's own: earlier launchers didn't mark them. If
 * some are marked already, as in a library from another computer, the others are the player's own.
 */
async function markPresentVersions(versions: VersionFolders): Promise<void> {
  if (existsSync(CUSTOM_CLIENTS_MARKER_FILE)) return;
  const present = listVersionFolders().filter(isVersionName);
  const areMarked = present.some((id) => versions.isVersionManaged(id));
  for (const id of areMarked ? [] : present) {
    const file = versions.versionJsonPath(id);
    if (file && existsSync(file)) await versions.markVersionManaged(id);
  }
  writeFileSync(CUSTOM_CLIENTS_MARKER_FILE, '');
}

function listVersionFolders(): string[] {
  try {
    return readdirSync(VERSIONS_DIR);
  } catch {
    // Nothing was installed yet.
    return [];
  }
}

/** Runs only once, so that a later choice of the user stays. */
function preferDedicatedGpuOnLinux(): void {
  if (!platformInfo.isLinux || appSettings.dedicatedGpuLinuxDefaultApplied) return;
  appSettings.dedicatedGpuLinuxDefaultApplied = true;
  appSettings.preferDedicatedGpu = true;
  saveSettings();
}

function skipWelcomeOfKnownUsers(): void {
  if (appSettings.welcomeCompleted || !(existsSync(ACCOUNTS_FILE) || hasOwnInstances())) return;
  appSettings.welcomeCompleted = true;
  saveSettings();
}

/** False after an unfinished import: the welcome screen must show again to import the rest. */
function hasOwnInstances(): boolean {
  try {
    const { instances = [] } = readJson(INSTANCES_FILE) as { instances?: InstanceRecord[] };
    const own = instances.filter((instance) => !isDefaultInstance(instance));
    return own.length > 0 && !own.some(({ id }) => isCopyBrokenOff(`${INSTANCES_DIR}/${id}`));
  } catch {
    // The file is missing or damaged.
    return false;
  }
}

function readJson(file: string): unknown {
  return JSON.parse(readFileSync(file, 'utf8'));
}
