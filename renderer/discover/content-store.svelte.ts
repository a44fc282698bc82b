import { SvelteMap, SvelteSet } from 'svelte/reactivity';
import { errorMessage } from '../../bridge/error-message.ts';
import type { InstallContentResult } from '../../bridge/records/content-changes.ts';
import type { ModUpdate, Project, ProjectVersion } from '../../bridge/records/content.ts';
import { api } from '../base/api.ts';
import { downloadsStore } from '../library/downloads/downloads-store.svelte.ts';
import { tellUnmetNeeds } from '../library/downloads/unmet-needs.ts';
import { instancesStore } from '../library/instances/instances-store.svelte.ts';
import { InstanceContent } from './content/instance-content.svelte.ts';
import { chooseDependencies } from './install/choose-dependencies.ts';
import { tellInstallFailure } from './install/tell-install-failure.ts';

/** Why a mod was not installed when the user thought better of it. */
export const CANCELLED = 'Cancelled';

interface ApplyOptions {
  /** Of the row in the downloads. */
  name?: string;
  icon?: string;
  /** All that the instance has. */
  isAll?: boolean;
}

/**
 * What the content platforms offer, what the instance on screen has of it, and what is newer. Its
 * operations throw nothing: they answer results, and failures in the background are kept in fields.
 * The class is spread over four files, each of which builds on the one before.
 */
export class ContentStore extends InstanceContent {
  /** The paths of the items that are being updated, by instance. */
  readonly updatingPaths = new SvelteMap<string, ReadonlySet<string>>();
  readonly updatingAllInstances = new SvelteSet<string>();

  /** Asks first when the version needs other content, or doesn't get on with some. */
  async installMod(
    instanceId: string,
    version: ProjectVersion,
    project: Project,
  ): Promise<InstallContentResult> {
    try {
      const chosen = await chooseDependencies(instanceId, version, project);
      if (!chosen) return { success: false, error: CANCELLED };
      const result = await api.content.mods.install(instanceId, version, project, {
        preresolvedDependencies: chosen,
      });
      if (result.success) {
        tellUnmetNeeds(project.name, result.unmetNeeds);
        await this.reloadManifest(instanceId);
      }
      return result;
    } catch (error) {
      return { success: false, error: errorMessage(error) || 'Installation failed' };
    }
  }

  /** Reads the instance's content from disk again. Answers whether all of it worked. */
  async reloadInstanceContent(instanceId: string, { force = true } = {}): Promise<boolean> {
    await this.refreshInstance(instanceId, { force });
    // One that began before knows nothing of what was found now.
    await this.runningCheck(instanceId);
    await this.checkForUpdates(instanceId, { force });
    const hasRefreshFailed = this.currentInstanceId === instanceId && this.refreshError !== null;
    return !hasRefreshFailed && !this.updateCheckErrors.has(instanceId);
  }

  /** The user wants other versions than before: stable ones only, or all. */
  async refreshAfterUpdateChannelChange(): Promise<void> {
    this.forgetCheckTimes();
    if (this.currentInstanceId) await this.checkForUpdates(this.currentInstanceId);
  }

  async applyUpdates(
    instanceId: string,
    updates: readonly ModUpdate[],
    { name = 'Updating mods', icon, isAll = false }: ApplyOptions = {},
  ): Promise<{ applied: number; failed: number }> {
    const noneApplied = { applied: 0, failed: updates.length };
    if (updates.length === 0) return noneApplied;
    if (downloadsStore.isUnderWay(instanceId)) return noneApplied;
    this.updatingPaths.set(instanceId, new Set(updates.map(({ mod }) => mod.filePath)));
    if (isAll) this.updatingAllInstances.add(instanceId);
    downloadsStore.setInstanceDownloadName(instanceId, name, icon, { kind: 'mod-update' });
    try {
      const result = await api.content.updates.apply(instanceId, [...updates]);
      await this.reloadManifest(instanceId);
      await this.checkForUpdates(instanceId);
      return result;
    } catch (error) {
      console.error('Updates could not be applied:', error);
      downloadsStore.removeInstanceDownload(instanceId);
      return noneApplied;
    } finally {
      this.updatingPaths.delete(instanceId);
      this.updatingAllInstances.delete(instanceId);
    }
  }

  /** Answers whether it worked; the user is told when it didn't. */
  async applyModpackUpdate(instanceId: string): Promise<boolean> {
    const name = this.modpackUpdates.get(instanceId)?.modpackName ?? 'Modpack update';
    if (downloadsStore.isUnderWay(instanceId)) {
      tellInstallFailure(name, new Error('Another installation of this instance is under way'));
      return false;
    }
    const icon = instancesStore.getById(instanceId)?.icon;
    downloadsStore.setInstanceDownloadName(instanceId, name, icon, {
      // A repair brings back the version that is there.
      retry: () => void this.applyModpackUpdate(instanceId),
    });
    try {
      const answer = await api.content.updates.applyModpack(instanceId);
      if (!answer.success) {
        downloadsStore.removeInstanceDownload(instanceId);
        if (!answer.surfaced) tellInstallFailure(name, new Error(answer.error));
        return false;
      }
    } catch (error) {
      downloadsStore.removeInstanceDownload(instanceId);
      tellInstallFailure(name, error);
      return false;
    }
    this.modpackUpdates.delete(instanceId);
    await this.reloadManifest(instanceId);
    await this.invalidateAndRefresh(instanceId);
    return true;
  }
}

export const contentStore = new ContentStore();
