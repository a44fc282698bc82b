import type { Attachment } from 'svelte/attachments';
import { isMotionReduced } from '../theme/script-animations.ts';

/** An icon that turns once when its button or link is pressed, and only then runs the action. */
export function rotateThenRun(action?: () => void): Attachment<HTMLElement> {
  return (icon) =>
    onPressOf(icon.closest('button, a'), (event) => {
      event.preventDefault();
      if (isMotionReduced()) {
        action?.();
        return undefined;
      }
      const spin = icon.animate([{ rotate: '45deg' }, { rotate: '405deg' }], {
        duration: 600,
        easing: 'cubic-bezier(0.34, 1.56, 0.64, 1)',
      });
      spin.onfinish = () => action?.();
      return spin;
    });
}

/** An icon that turns once whenever its button is pressed. */
export function spinOnClick(): Attachment<HTMLElement> {
  return (icon) =>
    onPressOf(icon.closest('button'), () =>
      isMotionReduced()
        ? undefined
        : icon.animate([{ rotate: '0deg' }, { rotate: '360deg' }], {
            duration: 500,
            easing: 'ease-out',
          }),
    );
}

/** Starts a spin at each press. A spin that still runs is cancelled, and so is its action. */
function onPressOf(
  control: Element | null,
  start: (event: Event) => Animation | undefined,
): (() => void) | undefined {
  if (!control) return undefined;
  let running: Animation | undefined;
  const press = (event: Event) => {
    running?.cancel();
    running = start(event);
  };
  control.addEventListener('click', press);
  return () => {
    running?.cancel();
    control.removeEventListener('click', press);
  };
}
