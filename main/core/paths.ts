import path from 'node:path';
import { readBootConfig } from './data-dir/boot-config.ts';
import { DATA_MARK, LIBRARY } from './data-dir/data-folder.ts';
import { USER_DATA_DIR } from './user-data-dir.js';

export { USER_DATA_DIR };

export const PROGRAM_DIR = path.join(import.meta.dirname, '..', '..');
/** Files that the program reads, such as pictures. */
export const RESOURCES_DIR = path.join(PROGRAM_DIR, 'resources');
export const APP_ICON_FILE = path.join(RESOURCES_DIR, 'icon.png');
/** The built pages of the windows. */
export const PAGES_DIR = path.join(PROGRAM_DIR, 'dist', 'renderer');

const LOGS_DIR = path.join(USER_DATA_DIR, 'logs');
export const LOG_FILE = path.join(LOGS_DIR, 'tarnwick_logs.txt');
/** Holds the path of the data folder if the player has moved it. */
export const BOOT_FILE = path.join(USER_DATA_DIR, 'boot.json');
export const SETTINGS_FILE = path.join(USER_DATA_DIR, 'settings.json');
export const UPDATER_STATE_FILE = path.join(USER_DATA_DIR, 'updater-state.bin');
export const LEGACY_UPDATER_STATE_FILE = path.join(USER_DATA_DIR, 'updater-state.json');
export const WINDOW_STATE_FILE = path.join(USER_DATA_DIR, 'window-state.json');
/** This file exists once `markPresentVersions` in `migrations.ts` has done its work. */
export const CUSTOM_CLIENTS_MARKER_FILE = path.join(USER_DATA_DIR, '.custom-clients-backfilled');
export const LEGACY_ANALYTICS_ID_FILE = path.join(USER_DATA_DIR, 'analytics-id.json');
export const ACCOUNTS_FILE = path.join(USER_DATA_DIR, 'accounts.json');
/** Lists the running games, so that the next start can take them over. */
export const RUNNING_GAMES_FILE = path.join(USER_DATA_DIR, 'running-games.json');
/** Copy of the instance list as this computer has last saved it. */
export const LAST_SAVE_FILE = path.join(USER_DATA_DIR, 'saved-instances.json');
export const FRIENDS_CACHE_DIR = path.join(USER_DATA_DIR, 'friends');
export const SKIN_CACHE_DIR = path.join(USER_DATA_DIR, 'skins');
export const SKIN_PRESET_DIR = path.join(USER_DATA_DIR, 'skin-presets');
export const SKIN_PRESET_INDEX_FILE = path.join(USER_DATA_DIR, 'skin-presets.json');
export const SHORTCUT_ICON_DIR = path.join(USER_DATA_DIR, 'shortcut-icons');
/** Brings skins into the game. Downloaded when it is first needed. */
export const SKIN_AGENT_JAR_PATH = path.join(USER_DATA_DIR, 'skin-agent', 'tarnwick-fx.jar');
/** Profile of the browser that draws the windows; view preferences live in it. */
export const WINDOW_PROFILE_DIR = path.join(USER_DATA_DIR, 'windows');

export const DEFAULT_DATA_DIR = path.join(USER_DATA_DIR, 'data');

/** The data folder of this run. The player can move it; a change takes effect at the next start. */
export const DATA_DIR = readBootConfig(BOOT_FILE).dataDir ?? DEFAULT_DATA_DIR;

/** Names of the files and folders that are moved when the player chooses another data folder. */
const dataDirNames: string[] = [];

inDataDir(DATA_MARK);
export const INSTANCES_FILE = inDataDir(LIBRARY);
export const INSTANCES_DIR = inDataDir('instances');
/** Recently played worlds and servers. */
export const QUICKPLAY_FILE = inDataDir('quick_play.json');
/** Each game writes here which world or server the player enters. */
export const QUICKPLAY_RUNS_DIR = path.join(inDataDir('quickplay'), 'java');
export const PLAYTIME_FILE = inDataDir('playtime-sessions.json');
export const MANIFESTS_DIR = inDataDir('manifests');
/** What lies in the content folders of each instance. */
export const CONTENT_MANIFESTS_DIR = path.join(MANIFESTS_DIR, 'content');
export const LIBRARY_PATCHES_FILE = path.join(MANIFESTS_DIR, 'library-patches.json');
export const ICON_STORE_DIR = inDataDir('icons');
export const REMOTE_IMAGE_CACHE_DIR = inDataDir('image-cache');
export const CACHE_DIR = inDataDir('cache');
/** Hashes of downloaded files that were checked. */
export const VERIFIED_DOWNLOADS_FILE = path.join(CACHE_DIR, 'verified-downloads.json');
/** Hashes, mod metadata and results of checks, for the content of each instance. */
export const CONTENT_CACHE_DIR = path.join(CACHE_DIR, 'content');
/** Installers of loaders, kept after they ran. */
export const INSTALLERS_DIR = inDataDir('installers');
export const VERSIONS_DIR = inDataDir('versions');
export const LIBRARIES_DIR = inDataDir('libraries');
export const ASSETS_DIR = inDataDir('assets');
export const RUNTIME_DIR = inDataDir('runtime');

/** Also true for a file's backup, which has the file's name with a further ending. */
export function isDataDirEntry(name: string): boolean {
  return dataDirNames.some((known) => name === known || name.startsWith(`${known}.`));
}

function inDataDir(name: string): string {
  dataDirNames.push(name);
  return path.join(DATA_DIR, name);
}
