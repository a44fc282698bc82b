import { getContext, setContext } from 'svelte';

const KEY = 'detailScroll';

interface DetailScroll {
  /** What scrolls the page. Null until it exists, and where the main content area scrolls. */
  readonly element: HTMLElement | null;
}

/** Hands the scroll container of a detail page to the tabs inside. */
export const detailScrollContext = {
  set: (scroll: DetailScroll): DetailScroll => setContext(KEY, scroll),
  /** Outside of a detail page there is no container. */
  get: (): DetailScroll => getContext<DetailScroll | undefined>(KEY) ?? { element: null },
};
