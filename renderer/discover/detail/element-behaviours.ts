type Behaviour = (element: HTMLElement) => (() => void) | void;

/** What scrolls the element: a detail page that scrolls itself, or the main content area. */
export function scrollContainerOf(element: Element): Element | null {
  return element.closest('.detail-scroll, .page-scroll');
}

/** Tells whether the whole element has been scrolled out of sight at the top. */
export function trackScrolledPast(callback: (isPast: boolean) => void): Behaviour {
  return (element) =>
    observeIntersection(
      element,
      { root: scrollContainerOf(element), threshold: 0 },
      ({ isIntersecting, boundingClientRect, rootBounds }) =>
        callback(!isIntersecting && boundingClientRect.bottom <= (rootBounds?.top ?? 0)),
    );
}

/** Tells whether a sticky element is at its own place in `root`, not stuck at the top. */
export function trackStuck(root: Element | null, callback: (isAtRest: boolean) => void): Behaviour {
  return (element) => {
    if (!root) return undefined;
    // The margin leaves out the top pixel of `root`, so a stuck element never lies wholly inside.
    const options = { root, rootMargin: '-1px 0px 0px 0px', threshold: 1 };
    return observeIntersection(element, options, ({ intersectionRatio }) =>
      callback(intersectionRatio === 1),
    );
  };
}

function observeIntersection(
  element: Element,
  options: IntersectionObserverInit,
  report: (entry: IntersectionObserverEntry) => void,
): () => void {
  const observer = new IntersectionObserver((entries) => report(entries.at(-1)!), options);
  observer.observe(element);
  return () => observer.disconnect();
}
