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
 * For `onkeydowncapture` of a window: a key that is held presses again and again, also what has come
 * under it meanwhile. It goes on only where it writes.
 */
export function ignoreHeldPress(event: KeyboardEvent): void {
  const writesIn = { Enter: 'textarea', ' ': 'input, textarea' }[event.key];
  if (!event.repeat || !writesIn || (event.target as Element).matches(writesIn)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** Of the dialog or list that lies above the page, if it was in one. */
let firstPressedIn: Element | null = null;

/**
 * For `onclickcapture` of a window: when the first press of a double click opens or closes a dialog or
 * a list, the second one isn't meant for what has come under the pointer.
 */
export function ignoreStrayPress(event: MouseEvent): void {
  const layer = (event.target as Element).closest('[role="dialog"], [popover]');
  if (event.detail < 2) firstPressedIn = layer;
  if (firstPressedIn === layer) return;
  event.stopPropagation();
  // A link would lead the window away: whoever keeps it from that doesn't hear of the press.
  event.preventDefault();
}
