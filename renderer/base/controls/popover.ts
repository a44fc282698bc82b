const EDGE = 8;
const RELEASE_WAIT_MS = 100;

/**
 * Shows a context menu (an element with `popover`) once the press that asked for it is over: the
 * release would close it again. `onPlace` gets the pointer's place, moved so that the menu lies
 * within the window. Returns the function that cancels this.
 */
export function openPopoverAtPointer(
  element: HTMLElement,
  onPlace?: (x: number, y: number) => void,
  x = 0,
  y = 0,
): () => void {
  let frame = 0;
  let isDone = false;

  const stopWaiting = () => {
    window.removeEventListener('pointerup', onRelease, true);
    clearTimeout(timer);
    cancelAnimationFrame(frame);
  };
  const show = () => {
    if (isDone || !element.isConnected) return;
    isDone = true;
    stopWaiting();
    element.showPopover();
    onPlace?.(
      clamp(x, window.innerWidth - element.offsetWidth),
      clamp(y, window.innerHeight - element.offsetHeight),
    );
  };
  const onRelease = () => {
    frame = requestAnimationFrame(show);
  };

  const timer = setTimeout(show, RELEASE_WAIT_MS);
  window.addEventListener('pointerup', onRelease, { capture: true, once: true });
  return stopWaiting;
}

/** Where a context menu belongs: at the pointer, or at the element when a key asked for it. */
export function placeOfMenu(event: MouseEvent): { x: number; y: number } {
  const { clientX, clientY } = event;
  if (clientX !== 0 || clientY !== 0) return { x: clientX, y: clientY };
  const { left, bottom } = (event.currentTarget as Element).getBoundingClientRect();
  return { x: left + 16, y: bottom };
}

/** For `onfocusin` of a window: closes menus that the focus has left, as they cover the page. */
export function closeLeftPopovers({ target }: FocusEvent): void {
  for (const popover of document.querySelectorAll<HTMLElement>('[popover="auto"]:popover-open')) {
    const isOpener = (target as Element).getAttribute('popovertarget') === popover.id;
    if (!isOpener && !popover.contains(target as Element)) popover.hidePopover();
  }
}

function clamp(position: number, room: number): number {
  return Math.min(Math.max(position, EDGE), Math.max(EDGE, room - EDGE));
}
