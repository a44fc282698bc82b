/*
 * Connects the content requests of the bridge to the content manager. The handlers hold little
 * logic of their own: they turn trailing arguments into a selector, fix some install options, and
 * answer bulk calls whose items aren't a list without troubling the manager. The manager is
 * fetched once, at registration, and shared by all handlers, so it must be available by then.
 */
import { API } from '../../../bridge/api.ts';
import type { ContentSource } from '../../../bridge/records/content.ts';
import type {
  BulkContentResult,
  ContentSelector,
} from '../../../bridge/records/content-changes.ts';
import { serve } from '../../core/bridge.ts';
import { getContentManager } from './content-manager.ts';

export function registerManagerRequests(): void {
  const manager = getContentManager();
  // Served twice, to the mods group and to the manifest group, so a change here affects both.
  const remove = (instanceId: string, ...item: ItemArguments) =>
    manager.removeContent(instanceId, selectorOf(item));
  const toggle = (instanceId: string, ...item: ItemArguments) =>
    manager.toggleContent(instanceId, selectorOf(item));

  serve(API.content.mods, {
    // The type and origin come after the spread, so the caller's options can't override them. The
    // manifest group's installContent passes its options on unchanged.
    install: (instanceId, version, project, options) =>
      manager.installContent(instanceId, version, project, {
        ...options,
        contentType: 'mod',
        origin: 'user',
      }),
    resolveDependencies: (instanceId, version, project) =>
      manager.resolveDependencies(instanceId, version, project),
    findDuplicates: (instanceId) => manager.findDuplicateMods(instanceId),
    remove,
    toggle,
  });

  serve(API.content.bulk, {
    setEnabled: (instanceId, items, enabled) =>
      withItems(items, () => manager.setContentEnabledBulk(instanceId, items, { enabled })),
    remove: (instanceId, items) =>
      withItems(items, () => manager.removeContentBulk(instanceId, items)),
    async copyToInstance(sourceId, targetId, items) {
      const copy = () => manager.copyContentToInstance(sourceId, targetId, items);
      // The empty list is a default that the manager's own "skipped" replaces. It matters when the
      // items aren't an array, because the answer of withItems then has no such field.
      return { skipped: [], ...(await withItems(items, copy)) };
    },
  });

  serve(API.content.manifest, {
    get: (instanceId) => manager.getManifest(instanceId),
    getModpackLink: (instanceId) => manager.getModpackLink(instanceId) ?? null,
    unlinkModpack: (instanceId) => manager.unlinkModpack(instanceId),
    setModpackLocked: (instanceId, locked) => manager.setModpackLocked(instanceId, { locked }),
    installContent: (instanceId, version, project, options) =>
      manager.installContent(instanceId, version, project, options),
    removeContent: remove,
    toggleContent: toggle,
    verifyAndRepair: (instanceId) => manager.verifyAndRepairContent(instanceId),
    syncWithDisk: (instanceId) => manager.syncWithDisk(instanceId),
    refresh: (instanceId) => manager.refreshAndReconcile(instanceId),
    reinstallMissing: (instanceId, ...item) =>
      manager.reinstallMissingContent(instanceId, selectorOf(item)),
    importUnmanaged: (instanceId, filePath, identity) =>
      manager.addUnmanagedToManifest(instanceId, filePath, identity),
    removeFromManifest: (instanceId, ...item) =>
      manager.removeFromManifestOnly(instanceId, selectorOf(item)),
  });

  serve(API.content.updates, {
    scanAndIdentify: (instanceId) => manager.scanAndIdentifyContent(instanceId),
  });
}

type ItemArguments = [projectId: string, source: ContentSource, filePath?: string];

/**
 * An empty or absent file path is left out altogether, rather than set to undefined, so the
 * selector then names only the project and its source.
 */
function selectorOf([projectId, source, filePath]: ItemArguments): ContentSelector {
  return { projectId, source, ...(filePath && { filePath }) };
}

/**
 * Anything but an array gives an empty result and the change never starts. An empty array still
 * reaches the manager.
 */
function withItems(
  items: unknown,
  change: () => Promise<BulkContentResult>,
): Promise<BulkContentResult> | BulkContentResult {
  return Array.isArray(items) ? change() : { ok: 0, failed: [] };
}
