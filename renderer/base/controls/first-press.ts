/**
 * For `onpointerenter` of an element whose buttons show only on hover or focus. A touch that shows
 * a button mustn't also press it, so styles must disable the buttons while `data-unseen` is set.
 */
export function markUnseen(event: PointerEvent & { currentTarget: Element }): void {
  const { currentTarget, pointerType } = event;
  const isSeen = pointerType !== 'touch' || currentTarget.matches(':hover, :has(:focus-visible)');
  currentTarget.toggleAttribute('data-unseen', !isSeen);
}

/**
 * For `onkeydowncapture` of a window: a held Enter or Space presses only one button, and only once.
 * Where the key writes text, it still repeats.
 */
export function ignoreHeldPress(event: KeyboardEvent): void {
  const writesIn = { Enter: 'textarea', ' ': 'input, textarea' }[event.key];
  if (!event.repeat || !writesIn || (event.target as Element).matches(writesIn)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** The greatest distance between the two presses of a double click, in pixels. */
const DOUBLE_CLICK_REACH = 30;

let first = { place: null as Element | string | null, x: 0, y: 0 };

/**
 * For `onclickcapture` and `ondblclickcapture` of a window: the second press of a double click counts
 * only on the control that got the first one. Whatever has come under the pointer meanwhile, such as
 * a dialog or the next row of a list, wasn't meant.
 */
export function ignoreStrayPress(event: MouseEvent): void {
  const { detail, clientX: x, clientY: y } = event;
  const place = placeOf(event.target as Element);
  // The first click can have a `detail` of 2 if a press on a disabled button came just before.
  const isFirst = detail < 2 || Math.hypot(x - first.x, y - first.y) > DOUBLE_CLICK_REACH;
  if (isFirst) first = { place, x, y };
  if (first.place === place) return;
  event.stopPropagation();
  // `stopPropagation` alone doesn't keep the browser from following a link.
  event.preventDefault();
}

/**
 * Returns the pressed control, or what surrounds it if no control was pressed. Its `data-place`, if
 * it has one, stands for it: the same element can come to mean something else, and another the same.
 */
function placeOf(pressed: Element): Element | string | null {
  const place =
    pressed.closest('label') ??
    pressed.closest<HTMLElement>('button, a, [role="dialog"], [popover], [data-place]');
  return place?.dataset.place ?? place;
}
