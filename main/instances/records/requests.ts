/*
 * Answers the bridge's requests about instances and playtime by handing them to the one instance
 * manager that is looked up at registration. Creating, deleting, purging and changing the version
 * go through `resultOf`, so a failure comes back as a result with `success: false` instead of a
 * rejection. The other handlers let errors reject. `codeOf` gives both ways the same error codes.
 */
import { API } from '../../../bridge/api.ts';
import type { InstanceResult, VersionManagerErrorCode } from '../../../bridge/records/instances.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { serve } from '../../core/bridge.ts';
import { getGames } from '../../core/registry.ts';
import { classifyInstallError } from '../../gamefiles/downloads/install-failure.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import { getInstanceManager } from './instance-manager.ts';
import { LinkedFilesError } from './linked-files.ts';

const log = createLogger('Instances');

export function registerRecordRequests(): void {
  const instances = getInstanceManager();
  serve(API.instances, {
    async initialize() {
      await instances.initialize();
      const records = instances.getInstances();
      log.info(`Instance manager initialized: ${records.length} instance(s)`);
      return records;
    },
    list: () => instances.getInstances(),
    get: (id) => instances.getInstance(id),
    create: (wanted) =>
      resultOf(async () => ({ instance: await instances.createInstance(wanted) })),
    // Rejects on failure, unlike `create`, so the code has to travel on the error itself. An error
    // classified as `io` is wrapped with `IO_ERROR` and keeps its message; one without a code is
    // thrown on unchanged.
    async duplicate(id, options) {
      try {
        return await instances.duplicateInstance(id, options);
      } catch (error) {
        const code = codeOf(error);
        throw code ? new VersionManagerError(code, errorMessage(error), error) : error;
      }
    },
    allocateId: (name) => instances.allocateInstanceId(name),
    delete: (id, deleteData = true) =>
      resultOf(async () => {
        await instances.deleteInstance(id, { deleteData });
        // Reached only once the deletion has succeeded, so a failed one leaves the session log in
        // place.
        getGames().clearSessionLog(id);
        return {};
      }),
    purge: (id) =>
      resultOf(async () => {
        await instances.purgeInstanceData(id);
        getGames().clearSessionLog(id);
        return {};
      }),
    update: (id, patch) => instances.updateInstance(id, patch),
    changeVersion: (id, wanted) =>
      resultOf(async () => ({ instance: await instances.changeInstanceVersion(id, wanted) })),
    getVersion: (id) => instances.getInstanceVersion(id),
    resolveVersion: (id) => instances.resolveInstanceVersion(id),
    getDefaultVersionId: (id) => instances.getDefaultInstanceVersionId(id),
  });
  serve(API.playtime, {
    async getSummary() {
      await instances.initialize();
      return instances.getPlaytimeSummary();
    },
  });
}

async function resultOf<Data extends object>(
  work: () => Promise<Data>,
): Promise<InstanceResult<Data>> {
  try {
    return { success: true, ...(await work()) };
  } catch (error) {
    const code = codeOf(error);
    // Spreading `undefined` or `false` adds nothing, so `code` and `linkedFrom` are absent when
    // they don't apply.
    return {
      success: false,
      error: errorMessage(error),
      ...(code && { code }),
      ...(error instanceof LinkedFilesError && { linkedFrom: error.linkedFrom }),
    };
  }
}

/**
 * An error's own code goes first; only errors of other classes are classified.
 */
function codeOf(error: unknown): VersionManagerErrorCode | undefined {
  if (error instanceof VersionManagerError) return error.code;
  return classifyInstallError(error).reason === 'io' ? 'IO_ERROR' : undefined;
}
