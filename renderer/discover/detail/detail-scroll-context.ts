import { getContext, setContext } from 'svelte';

const KEY = 'detailScroll';

interface DetailScroll {
  /** The page's scrolling element. Null until it exists, or if the main content area scrolls. */
  readonly element: HTMLElement | null;
}

/** Hands the scroll container of a detail page to the tabs inside. */
export const detailScrollContext = {
  set: (scroll: DetailScroll): DetailScroll => setContext(KEY, scroll),
  /** Outside of a detail page there is no container. */
  get: (): DetailScroll => getContext<DetailScroll | undefined>(KEY) ?? { element: null },
};
