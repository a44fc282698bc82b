import type { SharedFolder } from '../../../bridge/records/storage.ts';
import { gameDirs } from '../../gamefiles/game-dirs.ts';

/** The folders that all instances share; those that custom instances need can't be emptied. */
export function listSharedFolders({ isNeeded }: { isNeeded: boolean }): SharedFolder[] {
  const { librariesDir, assetsDir, versionsDir, runtimeDir } = gameDirs();
  const removable = !isNeeded;
  return [
    {
      id: 'libraries',
      labelKey: 'settings_storage_shared_libraries',
      path: librariesDir,
      removable,
    },
    { id: 'assets', labelKey: 'settings_storage_shared_assets', path: assetsDir, removable },
    { id: 'versions', labelKey: 'settings_storage_shared_versions', path: versionsDir, removable },
    // Each launch brings the runtime that it needs.
    {
      id: 'runtime',
      labelKey: 'settings_storage_shared_runtime',
      path: runtimeDir,
      removable: true,
    },
  ];
}
