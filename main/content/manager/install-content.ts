/*
 * Installs one version of a project with the dependencies it needs, and tells which of them could
 * not be met. The arrivals lock is held for the whole run, while the content lock is handed to
 * `installFile` and taken again for the final note in the manifest. The item goes first: if it
 * fails, no dependency is touched. A dependency that fails does not undo the item but ends up in
 * `unmetNeeds`. The item's dependency list is written last, because it records what the manifest
 * holds by then.
 */
import { contentTypeOf, takesContent } from '../../../bridge/game-types.ts';
import { isKeptAside } from '../../../bridge/kept-aside.ts';
import {
  CONTENT_PLATFORMS,
  type ContentItem,
  type ContentOrigin,
} from '../../../bridge/records/content.ts';
import type {
  InstallContentOptions,
  InstallContentResult,
  ProjectWithVersion,
  UnmetNeed,
} from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { unlessAborted } from '../../base/abort.ts';
import { withArrivalsLock, withContentLock } from '../../core/instance-lock.ts';
import { getInstances } from '../../core/registry.ts';
import { classifyInstallError } from '../../gamefiles/downloads/install-failure.ts';
import { instanceContentLoaders } from '../platforms/instance-loaders.ts';
import { filterVersionsByLoaders } from '../platforms/version-choice.ts';
import { isPresent } from './content-folders.ts';
import {
  loadContentManifest,
  saveContentManifest,
  toContentDependencyRefs,
} from './content-manifest.ts';
import { isFromProject } from './content-selectors.ts';
import { INSTANCE_NOT_FOUND, lockForContent, log, type ContentTools } from './content-tools.ts';
import { findSwitchedOff, lookThroughContent, resolveDependencies } from './dependencies.ts';
import {
  failed,
  FROM_ELSEWHERE,
  installErrorOf,
  installFile,
  type FileInstall,
} from './install-file.ts';
import { findProjectsOn } from './other-platform.ts';
import { listNewFiles } from './reconcile-content.ts';

export interface ContentInstallOptions
  extends InstallContentOptions, Pick<FileInstall, 'staysDisabled'> {
  /** Stops the installation of the item itself, but not that of its dependencies. */
  abortSignal?: AbortSignal;
}

/** Installs a version of a project, and then what it needs. */
export function installContent(
  instanceId: string,
  wanted: ProjectWithVersion,
  options: ContentInstallOptions,
  tools: ContentTools,
): Promise<InstallContentResult> {
  return withArrivalsLock(instanceId, async () => {
    const instance = getInstances().getInstance(instanceId);
    if (!instance) return failed(INSTANCE_NOT_FOUND);
    const { origin = 'user', filePath, staysDisabled, abortSignal } = options;
    const contentType = contentTypeOf({ type: options.contentType ?? 'mod' }, wanted.version);
    if (!takesContent(instance, contentType)) {
      return failed(
        `Content type '${contentType}' is not supported on ${instance.gameType} instances`,
      );
    }
    // Worlds skip this step. For other types the answer is kept until the dependencies are known,
    // since files that turned up by hand may already cover some of them.
    const hasNewFiles =
      contentType !== 'world' &&
      (await unlessAborted(listNewFiles(instanceId, tools), abortSignal));
    // A given `filePath` names the installed copy to replace, so the search for a copy from
    // another source is left out.
    if (contentType === 'mod' && !filePath) {
      const mod = { ...wanted.project, projectId: wanted.project.id };
      const inUse = findInUseFromElsewhere(instance, [mod], tools);
      if ((await unlessAborted(inUse, abortSignal)).length > 0) return FROM_ELSEWHERE;
    }
    const install = { ...wanted, contentType, origin, filePath, staysDisabled, abortSignal };
    const result = await installFile(instance, install, tools, lockForContent([install]));
    if (!result.success) return result;

    const needed = await neededProjects(instanceId, wanted, options, tools);
    // Here the dependency list that `installFile` wrote stays as it is. An empty list of needed
    // projects doesn't end the run here: the steps below still follow.
    if (!needed) return { ...result, dependenciesInstalled: [] };
    if (hasNewFiles) {
      // Leaves out dependencies that the player has already put into the instance by hand. A page
      // may have chosen them before his files were in the manifest.
      const projects = [wanted, ...needed.projects];
      const findInstalled = await lookThroughContent(instance, projects, tools);
      // `filter` makes a new array, so a list that the caller passed as `preresolvedDependencies`
      // keeps its entries.
      needed.projects = needed.projects.filter(({ project: { id } }) => !findInstalled(id));
    }
    const { installed, unmet } = await installDependencies(instance, needed.projects, {
      origin,
      tools,
    });
    // Taken only after the dependencies are installed: each of them changes the manifest, and
    // `noteDependencies` must load it with their entries in it.
    const item = await withContentLock(instanceId, () =>
      noteDependencies(instance, result.item, wanted),
    );
    const switchedOff = await findSwitchedOff(instance, [wanted, ...needed.projects], tools);
    const unmetNeeds = [...needed.unmet, ...unmet, ...switchedOff];
    return {
      success: true,
      item,
      dependenciesInstalled: installed,
      ...(unmetNeeds.length > 0 && { unmetNeeds }),
    };
  });
}

/**
 * Returns the mods that the instance already has from another source: the game refuses two copies.
 * Only installed mods with the same names are looked up on the platforms.
 */
export async function findInUseFromElsewhere<
  Mod extends Pick<ContentItem, 'projectId' | 'source' | 'name'>,
>(instance: InstanceRecord, mods: readonly Mod[], { platforms }: ContentTools): Promise<Mod[]> {
  const names = new Set(mods.map(({ name }) => name.toLowerCase()));
  const namesakes = loadContentManifest(instance.id).content.filter(
    (item) =>
      item.enabled &&
      item.contentType === 'mod' &&
      names.has(item.name.toLowerCase()) &&
      !isKeptAside(instance, item) &&
      isPresent(instance, item),
  );
  const fitting = filterVersionsByLoaders(namesakes, instanceContentLoaders(instance));
  // Only platforms that the given mods come from are asked. For a single mod from Modrinth that is
  // one lookup, and CurseForge gets none.
  const asked = CONTENT_PLATFORMS.filter((platform) =>
    mods.some(({ source }) => source === platform),
  );
  const found = await Promise.all(
    asked.map((platform) => findProjectsOn(platform, instance, fitting, platforms)),
  );
  const inUse = found.flatMap((projectOf) => [...projectOf.values()]);
  // The result holds the caller's own mod objects, not the installed copies that they clash with.
  return mods.filter((mod) => inUse.some((project) => isFromProject(mod, project)));
}

/**
 * `projects` still has to be installed and may be narrowed by `installContent` before that.
 */
interface Needed {
  projects: ProjectWithVersion[];
  /** Dependencies that can't be installed, and of which the player wasn't told yet. */
  unmet: UnmetNeed[];
}

/** Undefined when the caller wants only the item itself. */
async function neededProjects(
  instanceId: string,
  wanted: ProjectWithVersion,
  { preresolvedDependencies, installDependencies }: InstallContentOptions,
  tools: ContentTools,
): Promise<Needed | undefined> {
  // A list that was resolved beforehand wins, even if `installDependencies` is false. Nothing is
  // resolved again, so `unmet` is empty.
  if (preresolvedDependencies) return { projects: preresolvedDependencies, unmet: [] };
  // Only an explicit false turns dependencies off; if the option is left out, they are resolved.
  if (installDependencies === false) return undefined;
  const found = await resolveDependencies(instanceId, wanted, tools);
  // The best label at hand is used: the name, then the project id, then the version id.
  const unmet = found.unresolvable.map(({ dep, name, reason }) => ({
    name: name ?? dep.projectId ?? dep.versionId ?? '',
    reason,
  }));
  return { projects: found.missingRequired, unmet };
}

/** Installs the projects one after the other. If one fails, the others are still installed. */
async function installDependencies(
  instance: InstanceRecord,
  needed: readonly ProjectWithVersion[],
  { origin, tools }: { origin: ContentOrigin; tools: ContentTools },
): Promise<{ installed: ContentItem[]; unmet: UnmetNeed[] }> {
  const installed: ContentItem[] = [];
  const unmet: UnmetNeed[] = [];
  for (const { project, version } of needed) {
    const contentType = contentTypeOf(project, version);
    // A dependency of a type that this instance doesn't take is passed over and appears in neither
    // list.
    if (!takesContent(instance, contentType)) continue;
    try {
      const wanted = { project, version, contentType, origin };
      const result = await installFile(instance, wanted, tools, lockForContent([wanted]));
      // A failed result is thrown so that it takes the same way through the catch below as an
      // exception: logged, classified and added to `unmet`. The loop then goes on with the next
      // project.
      if (result.success) installed.push(result.item);
      // It is no failure if the same file is installed already, from another project or platform.
      else if (result.errorCode !== 'duplicate_source') throw installErrorOf(result, project);
    } catch (error) {
      log.warn(`Failed to install resolved dependency ${project.id}:`, error);
      const failure = classifyInstallError(error);
      unmet.push({ name: project.name, reason: 'install-failed', failure });
    }
  }
  return { installed, unmet };
}

/** Writes down which of an item's dependencies are there now. */
function noteDependencies(
  instance: InstanceRecord,
  item: ContentItem,
  { version }: ProjectWithVersion,
): ContentItem {
  const manifest = loadContentManifest(instance.id);
  const entry = manifest.content.find(({ filePath }) => filePath === item.filePath);
  // Without an entry at this path nothing is saved, and the caller gets the item as it was
  // installed.
  if (!entry) return item;
  const installed = manifest.content.filter((other) => !isKeptAside(instance, other));
  // Switched-off items count as present, but those kept aside don't. If a version needs A and B
  // and the manifest lists only A, the check below answers true for A and false for B.
  const present = new Set(installed.map(({ projectId }) => projectId));
  entry.dependencies = toContentDependencyRefs(version.dependencies, (id) => present.has(id));
  saveContentManifest(instance.id, manifest);
  return entry;
}
