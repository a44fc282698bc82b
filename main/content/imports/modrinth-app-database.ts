import { existsSync, statSync } from 'node:fs';
import { copyFile, mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync, type SQLOutputValue } from 'node:sqlite';
import { removeAll } from '../../base/files/held-files.ts';
import { isPlainName } from '../../base/files/names.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Instance/Import/Modrinth');

export const MODRINTH_DATABASE = 'app.db';
/** Endings of the database and of the files beside it, which hold the latest changes. */
const COMPANIONS = ['', '-wal', '-shm'];

/** What the Modrinth App knows of a profile. Texts are empty where it knows nothing. */
export interface ModrinthAppRow {
  /** The name of its folder. */
  path: string;
  installStage: string;
  name: string;
  iconPath: string;
  gameVersion: string;
  loader: string;
  loaderVersion: string;
  /** The app found it broken. */
  quarantined: boolean;
}

export interface ModrinthAppProfiles {
  /** Where the profiles lie, which the player may have moved. */
  dataDir: string;
  rows: ModrinthAppRow[];
}

/**
 * Returns all profiles, or only the one whose folder is named `profile`. The database is copied
 * first: the app may be running, and even reading a database can change its files.
 */
export async function readModrinthAppRows(
  root: string,
  profile?: string,
): Promise<ModrinthAppProfiles> {
  const folder = await mkdtemp(path.join(tmpdir(), 'mr-db-'));
  try {
    for (const companion of COMPANIONS) {
      const file = MODRINTH_DATABASE + companion;
      if (!existsSync(path.join(root, file))) continue;
      await copyFile(path.join(root, file), path.join(folder, file));
    }
    using database = new DatabaseSync(path.join(folder, MODRINTH_DATABASE));
    return { dataDir: dataDirOf(database, root), rows: readRows(database, profile) };
  } catch (error) {
    if (error instanceof UnknownLayout) throw error;
    log.error('Failed to read the Modrinth App database:', error);
    throw new Error('Could not read the Modrinth App database', { cause: error });
  } finally {
    await removeAll(folder);
  }
}

class UnknownLayout extends Error {
  constructor() {
    super('This Modrinth App database has no instances in a format we recognize');
  }
}

function readRows(database: DatabaseSync, profile: string | undefined): ModrinthAppRow[] {
  const query = profilesQuery(database);
  const rows =
    profile === undefined
      ? database.prepare(query).all()
      : database.prepare(`SELECT * FROM (${query}) WHERE path = ?`).all(profile);
  return rows.map(toRow).filter((row) => isPlainName(row.path));
}

function toRow({ quarantined, ...columns }: Record<string, SQLOutputValue>): ModrinthAppRow {
  const texts = Object.entries(columns).map(([name, value]) => [name, String(value ?? '')]);
  return { ...Object.fromEntries(texts), quarantined: Boolean(quarantined) };
}

/** The layout of the tables has changed once. */
function profilesQuery(database: DatabaseSync): string {
  if (hasTable(database, 'instances')) {
    const quarantined = hasTable(database, 'instance_quarantines')
      ? 'EXISTS (SELECT 1 FROM instance_quarantines q WHERE q.instance_id = i.id)'
      : '0';
    return `
      SELECT i.path, i.install_stage installStage, i.name, i.icon_path iconPath,
        c.game_version gameVersion, c.loader, c.loader_version loaderVersion,
        ${quarantined} quarantined
      FROM instances i
      LEFT JOIN instance_content_sets c ON c.id = i.applied_content_set_id`;
  }
  if (hasTable(database, 'profiles')) {
    return `
      SELECT path, install_stage installStage, name, icon_path iconPath,
        game_version gameVersion, mod_loader loader, mod_loader_version loaderVersion,
        0 quarantined
      FROM profiles`;
  }
  throw new UnknownLayout();
}

function hasTable(database: DatabaseSync, name: string): boolean {
  const query = "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?";
  return database.prepare(query).get(name) !== undefined;
}

function dataDirOf(database: DatabaseSync, root: string): string {
  try {
    const row = database.prepare('SELECT custom_dir FROM settings WHERE id = 0').get();
    const folder = String(row?.custom_dir ?? '').trim();
    return folder && statSync(folder).isDirectory() ? folder : root;
  } catch {
    // No such setting, or a folder that is gone.
    return root;
  }
}
