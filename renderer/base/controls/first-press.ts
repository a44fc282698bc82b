/**
 * For what comes under the pointer as soon as a button is pressed: the second press of a double click
 * was meant for that button.
 */
export function firstPress(act: (event: MouseEvent) => void): (event: MouseEvent) => void {
  return (event) => {
    if (event.detail < 2) act(event);
  };
}

/**
 * For `onpointerenter` of what shows buttons only under a pointer or to the keyboard: a finger would
 * bring and press them in one go. While the element has `data-unseen`, they are to take no presses.
 */
export function markUnseen(event: PointerEvent & { currentTarget: Element }): void {
  const { currentTarget, pointerType } = event;
  const isSeen = pointerType !== 'touch' || currentTarget.matches(':hover, :has(:focus-visible)');
  currentTarget.toggleAttribute('data-unseen', !isSeen);
}

/**
 * For `onkeydowncapture` of a window: a key that is held presses again and again, also what has come
 * under it meanwhile. It goes on only where it writes.
 */
export function ignoreHeldPress(event: KeyboardEvent): void {
  const writesIn = { Enter: 'textarea', ' ': 'input, textarea' }[event.key];
  if (!event.repeat || !writesIn || (event.target as Element).matches(writesIn)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** In pixels: no double click reaches as far, not even one of a finger. */
const DOUBLE_CLICK_REACH = 30;

let first = { place: null as Element | string | null, x: 0, y: 0 };

/**
 * For `onclickcapture` of a window: when the first press of a double click leads to another place, the
 * second one isn't meant for what has come under the pointer there.
 */
export function ignoreStrayPress(event: MouseEvent): void {
  const { detail, clientX: x, clientY: y } = event;
  const place = placeOf(event.target as Element);
  // The browser counts presses that it doesn't report: on a disabled button, or when a drag began.
  const isFirst = detail < 2 || Math.hypot(x - first.x, y - first.y) > DOUBLE_CLICK_REACH;
  if (isFirst) first = { place, x, y };
  if (first.place === place) return;
  event.stopPropagation();
  // A link would lead the window away: the code that keeps it from that doesn't hear of the press.
  event.preventDefault();
}

/** A dialog or list that lies above the page, or what an element's `data-place` says. */
function placeOf(pressed: Element): Element | string | null {
  const place = pressed.closest<HTMLElement>('[role="dialog"], [popover], [data-place]');
  return place?.dataset.place ?? place;
}
