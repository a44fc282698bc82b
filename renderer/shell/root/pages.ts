/*
 * Picks the screen for a page by searching a fixed table from top to bottom and returning the
 * first entry that fits. The table holds functions that import, so a component's code is fetched
 * only once its `LazyComponent` is asked for it. The page "detail" has several entries, which the
 * type in the route's parameters tells apart.
 */
import type {
  DetailType,
  PageId,
  PageRequest,
  RouteParams,
} from '../../base/routing/navigation-store.svelte.ts';
import { lazy, type LazyComponent } from './lazy-component.svelte.ts';

interface PageScreen {
  page: PageId;
  /** Only for the page "detail": the types for which this screen is shown. */
  detailTypes?: readonly DetailType[];
  /** The component has no properties: it reads `navigationStore.params` itself. */
  screen: LazyComponent;
}

/** Which screen shows which page. A new screen needs a line here. */
const PAGE_SCREENS: readonly PageScreen[] = [
  { page: 'dashboard', screen: lazy(() => import('../../home/dashboard/HomePage.svelte')) },
  { page: 'library', screen: lazy(() => import('../../library/page/LibraryPage.svelte')) },
  { page: 'discoverContent', screen: lazy(() => import('../../discover/ContentHubPage.svelte')) },
  {
    page: 'contentbrowser',
    screen: lazy(() => import('../../discover/ContentBrowserPage.svelte')),
  },
  {
    page: 'customization',
    screen: lazy(() => import('../../accounts/skins/CustomizationPage.svelte')),
  },
  { page: 'servers', screen: lazy(() => import('../../home/servers/ServersPage.svelte')) },
  {
    page: 'detail',
    detailTypes: ['server'],
    screen: lazy(() => import('../../home/servers/ServerDetailPage.svelte')),
  },
  {
    page: 'detail',
    detailTypes: ['instance'],
    screen: lazy(() => import('../../instance/page/InstanceDetailsPage.svelte')),
  },
  {
    page: 'detail',
    detailTypes: ['modpack', 'mod', 'resourcepack', 'shader', 'datapack', 'world'],
    screen: lazy(() => import('../../discover/project/ProjectDetailPage.svelte')),
  },
];

export function screenOf(
  page: PageId | PageRequest,
  params: RouteParams | undefined,
): LazyComponent | undefined {
  // An entry with `detailTypes` needs a type to match: "detail" with type "mod" passes over the
  // entries for servers and instances and gives the project screen, while "detail" without
  // parameters gives undefined. The same object is returned each time, so code that was loaded
  // once is kept.
  return PAGE_SCREENS.find(
    (entry) =>
      entry.page === page &&
      (!entry.detailTypes || (params?.type && entry.detailTypes.includes(params.type))),
  )?.screen;
}
