import type { SharedFolder } from '../../../bridge/records/storage.ts';
import { ASSETS_DIR, LIBRARIES_DIR, RUNTIME_DIR, VERSIONS_DIR } from '../../core/paths.ts';

/** The folders that all instances share. If `isNeeded`, only the Java runtimes can be deleted. */
export function listSharedFolders({ isNeeded }: { isNeeded: boolean }): SharedFolder[] {
  const removable = !isNeeded;
  return [
    {
      id: 'libraries',
      labelKey: 'settings_storage_shared_libraries',
      path: LIBRARIES_DIR,
      removable,
    },
    { id: 'assets', labelKey: 'settings_storage_shared_assets', path: ASSETS_DIR, removable },
    { id: 'versions', labelKey: 'settings_storage_shared_versions', path: VERSIONS_DIR, removable },
    // Java runtimes can always be deleted: each launch downloads the one that it needs.
    {
      id: 'runtime',
      labelKey: 'settings_storage_shared_runtime',
      path: RUNTIME_DIR,
      removable: true,
    },
  ];
}
