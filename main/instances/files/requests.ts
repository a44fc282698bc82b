/*
 * Connects the requests of a page about an instance's files with the functions that do the work.
 * Most handlers look up the instance by its id through `inInstance` and pass the record on, or
 * answer with a fallback of the same shape as a normal result. Deleting, renaming and importing
 * also wait for the instance's files lock. Paths are passed on as they came, since checking them
 * is left to the functions behind.
 */
import { API } from '../../../bridge/api.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { fetchIconBytes } from '../../content/icons/icon-bytes.ts';
import { serve, serveWindow } from '../../core/bridge.ts';
import { withFilesLock } from '../../core/instance-lock.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import {
  deleteInstanceFile,
  listInstanceFiles,
  openInstanceFolder,
  renameInstanceFile,
  revealInstanceFile,
} from './browse-files.ts';
import { createDesktopShortcut } from './desktop-shortcut.ts';
import { folderForZip } from './folder-for-zip.ts';
import { importIntoInstance } from './import-files.ts';
import { resolveInInstance } from './instance-path.ts';
import { deleteModFile, listModFiles, toggleModFile } from './mod-files.ts';
import { assertPickedFile } from './picked-file.ts';
import { copyScreenshot, listScreenshots, saveScreenshotAs } from './screenshot-files.ts';

/**
 * Also the answer of several handlers when the id is unknown.
 */
const INVALID_PATH = { success: false, error: 'invalid_path' } as const;

export function registerFileRequests(): void {
  serve(API.instances, {
    resolvePath: (id, subPath) => inInstance(id, null, (one) => resolveInInstance(one, subPath)),
    // Without a path, the instance folder itself is meant.
    openDirectory: (id, subPath = '') =>
      inInstance(id, INVALID_PATH, (one) => openInstanceFolder(one, subPath)),
    revealFile: (id, subPath) =>
      inInstance(id, INVALID_PATH, (one) => revealInstanceFile(one, subPath)),
    listFiles: (id, subPath = '') => inInstance(id, [], (one) => listInstanceFiles(one, subPath)),
    // The instance is looked up before the lock is taken, so an unknown id never waits for it.
    deleteFile: (id, subPath) =>
      inInstance(id, { success: false, error: 'instance_not_found' }, (one) =>
        withFilesLock(id, () => deleteInstanceFile(one, subPath)),
      ),
    renameFile: (id, subPath, newName) =>
      inInstance(id, INVALID_PATH, (one) =>
        withFilesLock(id, () => renameInstanceFile(one, subPath, newName)),
      ),
    importFiles(id, subPath, sources) {
      // An empty selection is no error, and is answered before the instance is even looked up.
      if (!Array.isArray(sources) || sources.length === 0) return { imported: 0, errors: [] };
      return inInstance(id, { imported: 0, errors: ['instance_not_found'] }, (one) =>
        withFilesLock(id, () => importIntoInstance(one, subPath, sources)),
      );
    },
    folderForZip(file) {
      // Throws where other handlers return an error, so the request itself fails.
      assertPickedFile(file, 'Invalid file path');
      return folderForZip(file);
    },
    listScreenshots: (id) => inInstance(id, [], listScreenshots),
    copyScreenshot: (id, name) => inInstance(id, INVALID_PATH, (one) => copyScreenshot(one, name)),
    listMods: (id) => inInstance(id, [], listModFiles),
    toggleMod: (id, filename) => inInstance(id, false, (one) => toggleModFile(one, filename)),
    deleteMod: (id, filename) => inInstance(id, false, (one) => deleteModFile(one, filename)),
    // Passes the result of the lookup on even if it is null, so `createDesktopShortcut` has to
    // deal with a missing instance.
    createShortcut: (id, png) => createDesktopShortcut(getInstanceManager().getInstance(id), png),
    fetchIconBytes,
  });
  // Served apart from the others because the handler also needs the window, to which the save
  // dialog belongs.
  serveWindow(API.instances, {
    saveScreenshotAs: (window, id, name) =>
      inInstance(id, INVALID_PATH, (one) => saveScreenshotAs(one, name, window)),
  });
}

/** Returns what `work` returns, or `without` when there is no such instance. */
function inInstance<T>(
  id: string,
  without: T,
  work: (instance: InstanceRecord) => T | Promise<T>,
): T | Promise<T> {
  // Looked up anew for each request, so no handler here keeps an old record.
  const instance = getInstanceManager().getInstance(id);
  return instance ? work(instance) : without;
}
