/*
 * Answers the bridge's calls about packs: installing, importing, previewing and updating them,
 * exporting an instance, and installing the pack of a server. Most handlers check their input and
 * pass the work to the installer, the importers or the update checker, while the steps of an
 * export are here. An export asks for a target file, writes the pack under a lock, then reads the
 * finished pack to find mods that an importer must fetch by hand. The two export calls return
 * failures as values; the other handlers let errors through to the bridge.
 */
import { API } from '../../../bridge/api.ts';
import { isContentPlatform } from '../../../bridge/content-platforms.ts';
import type { ServerModpackRequest } from '../../../bridge/records/game-servers.ts';
import type { ExportResult, TarnpackExportOptions } from '../../../bridge/records/pack-export.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { sanitizeFileName } from '../../base/files/names.ts';
import { importMmcArchive } from '../../content/imports/mmc-archive.ts';
import { previewPackFile } from '../../content/packs/pack-preview.ts';
import { getContentPlatforms } from '../../content/platforms/content-platforms.ts';
import { installServerModpack } from '../../content/servers/server-modpack.ts';
import { getUpdateChecker } from '../../content/updates/update-checker.ts';
import { serve, serveWindow } from '../../core/bridge.ts';
import { withArrivalsLock } from '../../core/instance-lock.ts';
import { getPlatform } from '../../platform/current.ts';
import type { PlatformWindow } from '../../platform/platform.ts';
import { assertPickedFile } from '../files/picked-file.ts';
import { getInstallationManager } from '../install/installation-manager.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { writeTarnpack } from './export-pack.ts';
import { previewExport } from './export-tree.ts';
import { importPackFile } from './import-pack.ts';
import { log } from './modpack.ts';
import { withheldFilesOf } from './withheld-files.ts';

/**
 * Both managers are fetched once, at registration, while the platforms and the update checker are
 * looked up anew on each call.
 */
export function registerPackRequests(): void {
  const installer = getInstallationManager();
  const instances = getInstanceManager();
  serve(API.installation, {
    start: (wanted) => installer.installModpack(wanted),
    importFromFile: importPackFile,
    async importMmcPack(wanted) {
      // The fallback to an empty object lets a call without options reach the path check below,
      // rather than fail in the destructuring.
      const { filePath, instanceName, iconBase64 } = wanted ?? {};
      assertPickedFile(filePath, 'Invalid import options', { code: 'FILE_MISSING' });
      const options = { name: instanceName, icon: iconBase64 };
      return { instanceId: await importMmcArchive(filePath, options) };
    },
    async previewModpackFile(filePath) {
      assertPickedFile(filePath, 'Invalid file path', { code: 'FILE_MISSING' });
      const preview = await previewPackFile(filePath);
      // An unrecognized file isn't an error: the caller gets the empty preview and has to handle
      // it.
      if (!preview) log.warn('Modpack preview rejected an unrecognized file:', filePath);
      return preview;
    },
  });
  serve(API.content.updates, {
    apply: (instanceId, updates) => installer.applyModUpdates(instanceId, updates),
    // The update checker gets the installer as a callback, so a pack update goes through the same
    // `installModpack` as a first installation.
    applyModpack: (instanceId) =>
      getUpdateChecker().applyModpackUpdate(instanceId, (wanted) =>
        installer.installModpack(wanted),
      ),
  });
  serve(API.instances, {
    async exportTarnpackPreview(id) {
      try {
        return await previewExport(instances.getInstance(id));
      } catch (error) {
        log.error('Failed to build export preview:', error);
        // Whatever was thrown, the caller gets this one answer, and the details are only in the
        // log.
        return { exportable: false, reason: 'not_found', defaultName: '', candidates: [] };
      }
    },
  });
  // Export is served with its window, because the save dialog takes that window as its second
  // argument.
  serveWindow(API.instances, { exportTarnpack });
  serve(API.servers, {
    installModpack(wanted) {
      if (!isServerModpackRequest(wanted)) throw new Error('Invalid server modpack request');
      return installServerModpack(wanted, {
        platforms: getContentPlatforms(),
        // Arrow functions keep `instances` and `installer` as the receivers; the bare methods
        // would lose their `this`.
        allocateInstanceId: (name) => instances.allocateInstanceId(name),
        installModpack: (request) => installer.installModpack(request),
      });
    },
  });
}

/** Exports an instance to a file that the player chooses. */
async function exportTarnpack(
  window: PlatformWindow,
  id: string,
  options: TarnpackExportOptions,
): Promise<ExportResult> {
  // Takes both plain reasons such as 'canceled' and caught errors, so each way to fail gives a
  // result of the same shape.
  const failed = (error: unknown): ExportResult => ({
    success: false,
    skipped: [],
    error: errorMessage(error),
    code: errorCode(error),
  });
  try {
    const instance = getInstanceManager().getInstance(id);
    if (!instance) return failed('not_found');
    // With `||`, a name of only spaces, trimmed to an empty string, also gives way to the
    // instance's name; `??` would keep it.
    const name = sanitizeFileName(options.name?.trim() || instance.name, 'instance');
    const file = await getPlatform().dialogs.save(
      {
        title: 'Export Instance',
        defaultPath: `${name}.tarnpack`,
        filters: [{ name: 'Tarnwick pack', extensions: ['tarnpack'] }],
      },
      window,
    );
    if (!file) return failed('canceled');
    // The instance may have been deleted while the player chose the file.
    if (!getInstanceManager().getInstance(id)) return failed('not_found');
    // The lock is held just for the writing, not while the dialog is open or the withheld files
    // are looked up.
    const result = await withArrivalsLock(id, () => writeTarnpack(instance, file, options));
    const withheld = result.success ? await withheldFilesOf(file, instance) : [];
    // No `withheld` in a successful result means that none were found or that the lookup gave no
    // answer.
    return withheld.length > 0 ? { ...result, withheld } : result;
  } catch (error) {
    log.error('Failed to export tarnpack:', error);
    return failed(error);
  }
}

/** Checks the request, since its values come from a server list on the web. */
function isServerModpackRequest(value: Partial<ServerModpackRequest> | undefined): boolean {
  // A projectId of 123 or an empty string is refused, and so is a missing request, whose fields
  // are undefined here.
  const { platform, projectId } = value ?? {};
  return isContentPlatform(platform) && typeof projectId === 'string' && projectId !== '';
}
