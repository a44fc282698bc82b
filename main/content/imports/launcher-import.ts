import { existsSync } from 'node:fs';
import path from 'node:path';
import type {
  ImportList,
  ImportProgress,
  ImportRunResult,
  ImportSelection,
  ImportSourceId,
  PreviousVersionDetection,
} from '../../../bridge/records/launcher-import.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { officialLauncherDir } from '../../core/other-launchers.ts';
import { appSettings, saveSettings } from '../../core/settings.ts';
import { CURSEFORGE_APP } from './curseforge-app.ts';
import type { ImportSource } from './import-source.ts';
import { MODRINTH_APP } from './modrinth-app.ts';
import { OFFICIAL_PROFILES_IMPORTER } from './official-launcher.ts';
import { PROFILES_FILE } from './official-profiles.ts';
import { importLocalCustomVersions } from './official-versions.ts';
import { PRISM_LAUNCHER } from './prism-launcher.ts';
import { getRunningImports } from './running-imports.ts';

const log = createLogger('Instance/Import');

const IMPORT_SOURCES: ReadonlyMap<string, ImportSource> = new Map<ImportSourceId, ImportSource>([
  ['official', OFFICIAL_PROFILES_IMPORTER],
  ['tarnwick3', OFFICIAL_PROFILES_IMPORTER],
  ['curseforge', CURSEFORGE_APP],
  ['modrinth', MODRINTH_APP],
  ['prism', PRISM_LAUNCHER],
]);

/** If one of these exists, the previous major version of this launcher was used. */
const PREVIOUS_VERSION_MARKERS = [
  'tarnwick/tarnwick.json',
  'tarnwick/accounts.bin',
  'tarnwick-fx.jar',
];

/** Null for a launcher that isn't there. */
export function getDefaultPath(source: ImportSourceId): string | null {
  const folder = IMPORT_SOURCES.get(source)?.getDefaultPath();
  return folder && existsSync(folder) ? folder : null;
}

/**
 * Looks for profiles of this launcher's previous major version, which kept its data in the official
 * launcher's folder. Profiles that can't be imported don't count. Fails while an import is running:
 * with `found: true`, a window that opens meanwhile would offer another import. After
 * `found: false`, no window would ever offer one again, even if the running import fails.
 */
export async function detectPreviousLauncherInstall(): Promise<PreviousVersionDetection> {
  const nothing = { found: false, dir: null } as const;
  if (getRunningImports().isAnyRunning()) throw new Error('An import is under way');
  const dir = officialLauncherDir();
  const has = (name: string): boolean => existsSync(path.join(dir, name));
  if (!has(PROFILES_FILE) || !PREVIOUS_VERSION_MARKERS.some(has)) return nothing;
  const { items, error } = await listImportItems('tarnwick3', dir);
  return error || items.some(({ importable }) => importable) ? { found: true, dir } : nothing;
}

export async function listImportItems(source: ImportSourceId, root: string): Promise<ImportList> {
  try {
    return { items: await sourceOf(source).list(root) };
  } catch (error) {
    log.warn(`Nothing to import from ${source} in ${root}:`, errorMessage(error));
    return { items: [], error: errorMessage(error) };
  }
}

/** Makes an instance of each selection, one after the other. One that fails doesn't stop the others. */
export function runImport(
  sourceId: ImportSourceId,
  root: string,
  selections: readonly ImportSelection[],
): Promise<ImportRunResult[]> {
  return getRunningImports().during(async () => {
    const source = sourceOf(sourceId);
    if (selections.filter(({ move }) => move).length > 1) {
      throw new Error('Only one selection may move its files');
    }
    const total = selections.length;
    const tell = (progress: Omit<ImportProgress, 'source' | 'total'>): void =>
      broadcastToWindows('instances:import-progress', { source: sourceId, total, ...progress });

    const results = new Map<ImportSelection, ImportRunResult>();
    // The selection that moves its files comes last: others may have to copy the same files.
    const inTurn = selections.toSorted((a, b) => Number(a.move ?? false) - Number(b.move ?? false));
    for (const [index, selection] of inTurn.entries()) {
      const { id, name } = selection;
      try {
        const instanceId = await source.run(root, id, {
          ...selection,
          onStep: (step) => tell({ id, name, current: index + 1, ...step }),
        });
        results.set(selection, { id, success: true, instanceId });
      } catch (error) {
        log.error(`Failed to import ${sourceId} item ${id}:`, error);
        const code = errorCode(error);
        results.set(selection, {
          id,
          success: false,
          error: errorMessage(error),
          ...(code && { code }),
        });
      }
    }
    const hasSuccess = [...results.values()].some(({ success }) => success);
    if (sourceId === 'tarnwick3' && hasSuccess) completeWelcome();
    if (source === OFFICIAL_PROFILES_IMPORTER && hasSuccess) {
      await bringLocalVersions(root, (id) =>
        tell({ id, name: id, detail: id, current: total, phase: 'version' }),
      );
    }
    return selections.map((selection) => results.get(selection)!);
  });
}

/** Keeps the welcome from appearing again if the player closes the window before finishing it. */
function completeWelcome(): void {
  if (appSettings.welcomeCompleted) return;
  appSettings.welcomeCompleted = true;
  saveSettings();
}

/** Copies modded and custom versions that no imported profile plays: they can be chosen later. */
async function bringLocalVersions(root: string, onVersion: (id: string) => void): Promise<void> {
  try {
    await importLocalCustomVersions(root, onVersion);
  } catch (error) {
    log.warn('Local custom version import failed:', error);
  }
}

function sourceOf(id: ImportSourceId): ImportSource {
  const source = IMPORT_SOURCES.get(id);
  if (!source) throw new Error(`Unknown import source: ${id}`);
  return source;
}
