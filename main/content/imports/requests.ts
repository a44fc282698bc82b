/*
 * Connects the bridge's launcher import requests to their handlers; nothing is served until
 * `registerLauncherImportRequests` is called.
 */
import { API } from '../../../bridge/api.ts';
import { serve } from '../../core/bridge.ts';
import {
  detectPreviousLauncherInstall,
  getDefaultPath,
  listImportItems,
  runImport,
} from './launcher-import.ts';
import { analyzeSharedGameDir } from './shared-game-folder.ts';

export function registerLauncherImportRequests(): void {
  serve(API.instances.launcherImport, {
    getDefaultPath,
    detectTarnwick3: detectPreviousLauncherInstall,
    list: listImportItems,
    analyzeShared: analyzeSharedGameDir,
    run: runImport,
  });
}
