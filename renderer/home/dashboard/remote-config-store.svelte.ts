import type { RemoteConfig } from '../../../bridge/records/news.ts';
import { api } from '../../base/api.ts';
import { createAsyncResource } from '../../base/network/async-resource.svelte.ts';
import {
  DASHBOARD_PRESETS,
  isDashboardBlockId,
  isDashboardVariant,
  type DashboardBlockId,
  type DashboardVariant,
} from './dashboard-layout.ts';

const FALLBACK_VARIANT: DashboardVariant = 'news-modpacks';

/** The dashboard's configuration, fetched from the web. Whatever it lacks has a default. */
export class RemoteConfigStore {
  readonly #document = createAsyncResource({
    name: 'remoteConfig',
    ttlMs: 30 * 60_000,
    fetch: () => api.remoteConfig.fetch(),
  });
  readonly #config: RemoteConfig = $derived(this.#document.data ?? {});

  readonly resolvedLayout: readonly DashboardBlockId[] = $derived.by(() => {
    const { dashboardBlocks, dashboardVariant } = this.#config;
    const blocks = Array.isArray(dashboardBlocks) ? dashboardBlocks.filter(isDashboardBlockId) : [];
    if (blocks.length > 0) return blocks;
    return DASHBOARD_PRESETS[
      isDashboardVariant(dashboardVariant) ? dashboardVariant : FALLBACK_VARIANT
    ];
  });

  /** If this is undefined, the launcher shows its usual news. */
  get newsUrl(): string | undefined {
    return textOf(this.#config.newsUrl);
  }

  get featuredServerAddress(): string | undefined {
    return textOf(this.#config.featuredServerAddress);
  }

  /** Does nothing while the document is less than half an hour old. */
  load(): Promise<void> {
    return this.#document.load();
  }
}

export const remoteConfigStore = new RemoteConfigStore();

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}
