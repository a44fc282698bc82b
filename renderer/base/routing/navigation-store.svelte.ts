import type { ContentPlatform, ContentType } from '../../../bridge/records/content.ts';
import { trackEvent } from '../track-event.ts';
import { keepInAddress, keptInAddress } from './address-memory.ts';

export type PageId =
  | 'dashboard'
  | 'library'
  | 'discoverContent'
  | 'servers'
  | 'customization'
  | 'detail'
  | 'contentbrowser';

/** A request rather than a page: the root component opens a dialog over the library. */
export type PageRequest = 'newInstance';

export type DetailType = 'instance' | 'server' | ContentType;

export interface RouteParams {
  /** What a detail page shows. */
  type?: DetailType;
  /** The id of the instance or server, or the id or slug of the project. */
  slug?: string;
  source?: ContentPlatform;
  /** On a project's page, the instance that the project is installed into. */
  instanceId?: string;
}

interface Place {
  page: PageId | PageRequest;
  params: RouteParams | undefined;
}

const START: Place = { page: 'dashboard', params: undefined };

/** Which page is on screen, with one step of history in either direction. */
export class NavigationStore {
  #current = $state.raw<Place>(START);
  #previous = $state.raw<Place>();
  #forward = $state.raw<Place>();
  #returning = $state(false);
  /** The place from which a `PageRequest` was made, until the next navigation. */
  #asking: Place | undefined;

  constructor(start: Place = START) {
    this.#current = start;
  }

  get page(): PageId | PageRequest {
    return this.#current.page;
  }

  get params(): RouteParams | undefined {
    return this.#current.params;
  }

  get previousPage(): PageId | PageRequest | undefined {
    return this.#previous?.page;
  }

  get forwardPage(): PageId | PageRequest | undefined {
    return this.#forward?.page;
  }

  get canGoForward(): boolean {
    return this.#forward !== undefined;
  }

  /** The page was on screen before and may show itself as it was left. */
  get returning(): boolean {
    return this.#returning;
  }

  navigateTo(page: PageId | PageRequest): void {
    this.#goTo({ page, params: undefined });
    trackEvent('screen_view', { screen_name: page });
  }

  navigateToDetail(
    type: DetailType,
    slug: string,
    source?: ContentPlatform,
    instanceId?: string,
  ): void {
    this.#goTo({
      page: 'detail',
      params: { type, slug, ...(source && { source }), ...(instanceId && { instanceId }) },
    });
    trackEvent('screen_view', { screen_name: `detail:${type}` });
  }

  /** Goes back from the content browser to an instance. The next step back opens the library. */
  navigateToInstance(instanceId: string): void {
    this.#show({ page: 'detail', params: { type: 'instance', slug: instanceId } });
    this.#returning = true;
    this.#previous = undefined;
    this.#forward = undefined;
    trackEvent('screen_view', { screen_name: 'detail:instance' });
  }

  navigateBack(): void {
    const fallback = fallbackPageForDetailType(this.params?.type);
    if (!this.#previous && fallback === this.page) return;
    this.#forward = this.#current;
    this.#returning = true;
    this.#show(this.#previous ?? { page: fallback, params: undefined });
    this.#previous = undefined;
  }

  navigateForward(): void {
    if (!this.#forward) return;
    this.#previous = this.#current;
    this.#returning = false;
    this.#show(this.#forward);
    this.#forward = undefined;
  }

  #goTo(place: Place): void {
    const from = this.#asking ?? this.#current;
    const isAnswered = this.#asking !== undefined;
    this.#asking = undefined;
    // "newInstance" stays out of the history: a step back to it would open its dialog again.
    if (place.page === 'newInstance') this.#asking = from;
    // Adds a step back, unless "newInstance" only led back to the page that was open before it.
    else if (!isAnswered || from.page !== place.page) this.#previous = from;
    this.#forward = undefined;
    this.#returning = false;
    this.#show(place);
  }

  #show(place: Place): void {
    this.#current = place;
    keepPlace(place);
  }
}

function keepPlace(place: Place): void {
  // The content browser isn't kept: a reloaded page wouldn't know for which instance it was open.
  // After a reload, the window shows the page that was open before the content browser.
  if (place.page === 'newInstance' || place.page === 'contentbrowser') return;
  keepInAddress('place', place);
}

/** Where a step back leads without a history. */
function fallbackPageForDetailType(type: DetailType | undefined): PageId {
  if (type === 'instance') return 'library';
  if (type === 'server') return 'servers';
  return type ? 'discoverContent' : 'dashboard';
}

export const navigationStore = new NavigationStore(keptInAddress('place'));

export const navigateTo: NavigationStore['navigateTo'] = (page) => navigationStore.navigateTo(page);

export const navigateToDetail: NavigationStore['navigateToDetail'] = (...target) =>
  navigationStore.navigateToDetail(...target);

export const navigateToInstance: NavigationStore['navigateToInstance'] = (instanceId) =>
  navigationStore.navigateToInstance(instanceId);

export const navigateBack = (): void => navigationStore.navigateBack();
