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
