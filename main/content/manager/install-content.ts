import type { ContentItem, ContentOrigin } from '../../../bridge/records/content.ts';
import type {
  InstallContentOptions,
  InstallContentResult,
  ProjectWithVersion,
} from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { getInstances } from '../../core/registry.ts';
import { contentTypeOf, takesContent } from '../platforms/instance-loaders.ts';
import {
  loadContentManifest,
  saveContentManifest,
  toContentDependencyRefs,
} from './content-manifest.ts';
import { INSTANCE_NOT_FOUND, log, type ContentTools } from './content-tools.ts';
import { resolveDependencies } from './dependencies.ts';
import { failed, installFile } from './install-file.ts';
import { withInstanceLock } from './instance-lock.ts';

export interface ContentInstallOptions extends InstallContentOptions {
  /** Ends the download of the item itself. */
  abortSignal?: AbortSignal;
}

/** Installs a version of a project, and then what it needs. */
export function installContent(
  instanceId: string,
  wanted: ProjectWithVersion,
  options: ContentInstallOptions,
  tools: ContentTools,
): Promise<InstallContentResult> {
  return withInstanceLock(instanceId, async () => {
    const instance = getInstances().getInstance(instanceId);
    if (!instance) return failed(INSTANCE_NOT_FOUND);
    const { contentType = 'mod', origin = 'user', filePath, abortSignal } = options;
    if (!takesContent(instance, contentType)) {
      return failed(`Content type '${contentType}' is not supported on vanilla instances`);
    }
    const { project, version } = wanted;
    const install = { project, version, contentType, origin, filePath, abortSignal };
    const result = await installFile(instance, install, tools);
    if (!result.success) return result;

    const needed = await neededProjects(instanceId, wanted, options, tools);
    if (!needed) return { ...result, dependenciesInstalled: [] };
    const dependenciesInstalled = await installDependencies(instance, needed, { origin, tools });
    const item = noteDependencies(instanceId, result.item, wanted);
    return { success: true, item, dependenciesInstalled };
  });
}

/** Undefined when nobody wants to know. */
async function neededProjects(
  instanceId: string,
  wanted: ProjectWithVersion,
  { preresolvedDependencies, installDependencies }: InstallContentOptions,
  tools: ContentTools,
): Promise<ProjectWithVersion[] | undefined> {
  if (preresolvedDependencies) return preresolvedDependencies;
  if (installDependencies === false) return undefined;
  return (await resolveDependencies(instanceId, wanted, tools)).missingRequired;
}

/** One after the other; what can't be installed is left out. */
async function installDependencies(
  instance: InstanceRecord,
  needed: readonly ProjectWithVersion[],
  { origin, tools }: { origin: ContentOrigin; tools: ContentTools },
): Promise<ContentItem[]> {
  const installed: ContentItem[] = [];
  for (const { project, version } of needed) {
    const contentType = contentTypeOf(project, version);
    if (!takesContent(instance, contentType)) continue;
    try {
      const wanted = { project, version, contentType, origin };
      const result = await installFile(instance, wanted, tools);
      if (result.success) installed.push(result.item);
      else log.warn(`Failed to install resolved dependency ${project.id}:`, result.error);
    } catch (error) {
      log.warn(`Failed to install resolved dependency ${project.id}:`, error);
    }
  }
  return installed;
}

/** Writes down which of an item's dependencies are there now. */
function noteDependencies(
  instanceId: string,
  item: ContentItem,
  { version }: ProjectWithVersion,
): ContentItem {
  const manifest = loadContentManifest(instanceId);
  const entry = manifest.content.find(({ filePath }) => filePath === item.filePath);
  if (!entry) return item;
  const present = new Set(manifest.content.map(({ projectId }) => projectId));
  entry.dependencies = toContentDependencyRefs(version.dependencies, (id) => present.has(id));
  saveContentManifest(instanceId, manifest);
  return entry;
}
