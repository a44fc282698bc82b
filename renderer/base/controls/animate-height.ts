/*
 * Animates an element from its last measured height to the new one when a `ResizeObserver` reports
 * a change. `height` carries the old value from one report to the next, and `animation` is set
 * while a transition runs.
 */
import type { Attachment } from 'svelte/attachments';
import { isMotionReduced } from '../theme/script-animations.ts';

/** Lets an element grow and shrink with its content, not jump. */
export function animateHeight(durationMs = 180): Attachment<HTMLElement> {
  return (element) => {
    let height = element.offsetHeight;
    let animation: Animation | undefined;

    const end = () => {
      animation = undefined;
      element.style.overflow = '';
      // Reports were skipped during the animation, so the content may have another height by now.
      height = element.offsetHeight;
    };
    const observer = new ResizeObserver(() => {
      // The animation resizes the element, too, and would otherwise start new animations itself.
      if (animation) return;
      const before = height;
      height = element.offsetHeight;
      if (height === before || before === 0 || isMotionReduced()) return;
      element.style.overflow = 'hidden';
      animation = element.animate([{ height: `${before}px` }, { height: `${height}px` }], {
        duration: durationMs,
        easing: 'ease-out',
      });
      // `finished` rejects when the animation is cancelled, and the styles must be reset then as
      // well.
      animation.finished.then(end, end);
    });
    observer.observe(element);
    return () => {
      observer.disconnect();
      animation?.cancel();
    };
  };
}
