import type { Attachment } from 'svelte/attachments';
import { scrollContainerOf } from '../detail/element-behaviours.ts';

const AT_ONCE = 4;

/** Each starts a picture that is in view, or nearly, and waits for its turn. */
const waiting = new Set<() => void>();
let loading = 0;

/**
 * Loads the pictures in view, a few at a time. One that is scrolled past before its turn isn't
 * loaded: after a long way through the gallery, those in view would wait for hundreds of others.
 */
export function loadInTurn(address: string): Attachment<HTMLImageElement> {
  return (image) => {
    let isLoading = false;

    const start = (): void => {
      observer.disconnect();
      isLoading = true;
      loading++;
      image.src = address;
    };
    const end = (): void => {
      if (!isLoading) return;
      isLoading = false;
      loading--;
      startNext();
    };
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.at(-1)!.isIntersecting) waiting.add(start);
        else waiting.delete(start);
        startNext();
      },
      // Also loads what comes next when the player scrolls on. The viewer ("dialog") needs its own
      // root: it begins inside the page that scrolls, then moves out of it.
      {
        root: image.closest('[role="dialog"]') ?? scrollContainerOf(image),
        rootMargin: '0px 0px 50%',
      },
    );

    observer.observe(image);
    image.addEventListener('load', end);
    image.addEventListener('error', end);
    return () => {
      observer.disconnect();
      waiting.delete(start);
      end();
    };
  };
}

function startNext(): void {
  for (const start of waiting) {
    if (loading >= AT_ONCE) return;
    waiting.delete(start);
    start();
  }
}
