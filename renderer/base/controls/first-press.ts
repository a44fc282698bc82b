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
 * Where the key writes text, it still repeats. While a player composes Japanese or Chinese text, all
 * keys are meant for that: Escape takes back the last word, and must not close the dialog.
 */
export function ignoreStrayKey(event: KeyboardEvent): void {
  if (event.isComposing) {
    event.stopImmediatePropagation();
    return;
  }
  const writesIn = { Enter: 'textarea', ' ': 'input, textarea' }[event.key];
  if (!event.repeat || !writesIn || (event.target as Element).matches(writesIn)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** The greatest distance between the two presses of a double click, in pixels. */
const DOUBLE_CLICK_REACH = 30;

type Name = Element | string | null;

/** The last press that counted. */
let last = { control: null as Name, place: null as Name, x: 0, y: 0 };

/**
 * For `onclickcapture` and `ondblclickcapture` of a window: the second press of a double click counts
 * only on the control that got the first one. Whatever has come under the pointer meanwhile, such as
 * a dialog or the next row of a list, wasn't meant. If the first press hit no control, the second one
 * counts on any in the same place: a list that scrolls lets presses through, and the player tries again.
 */
export function ignoreStrayPress(event: MouseEvent): void {
  const { detail, clientX: x, clientY: y } = event;
  const pressed = event.target as Element;
  const control = nameOf(pressed.closest('label') ?? pressed.closest('button, a'));
  const place = nameOf(pressed.closest('[role="dialog"], [popover], [data-place]:not(button)'));
  // The first click can have a `detail` of 2 if a press on a disabled button came just before.
  const isFirst = detail < 2 || Math.hypot(x - last.x, y - last.y) > DOUBLE_CLICK_REACH;
  if (isFirst || (last.control === null ? last.place === place : last.control === control)) {
    last = { control, place, x, y };
    return;
  }
  event.stopPropagation();
  // `stopPropagation` alone doesn't keep the browser from following a link.
  event.preventDefault();
}

/**
 * Returns the element's `data-place` or, without one, the element itself: the same element can come
 * to mean something else, and another the same.
 */
function nameOf(element: Element | null): Name {
  return element?.getAttribute('data-place') ?? element;
}
