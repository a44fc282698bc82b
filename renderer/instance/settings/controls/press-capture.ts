/** Events that follow a mouse press. If the press is kept from the page, so are these. */
const AFTER_MOUSE_PRESS = ['mousedown', 'pointerup', 'mouseup', 'click', 'auxclick', 'contextmenu'];

interface PressTakers {
  /** Each returns true to keep the press from the rest of the page. */
  key: (event: KeyboardEvent) => boolean;
  mouse: (event: PointerEvent) => boolean;
}

/** Offers every press to `takers` first. Returns the function that stops listening. */
export function capturePresses(takers: PressTakers): () => void {
  let takenKey: string | undefined;
  let isMouseTaken = false;
  const ended = new AbortController();
  const { signal } = ended;

  const swallow = (event: Event) => {
    // Preventing `mousedown` keeps the focus. But no `mousedown` follows a prevented `pointerdown`.
    if (event.type !== 'pointerdown') event.preventDefault();
    event.stopImmediatePropagation();
  };
  const pressKey = (event: KeyboardEvent) => {
    // A held key repeats its `keydown`: if the first one was taken, all are.
    const isHeld = event.repeat && event.code === takenKey;
    if (!event.repeat) {
      isMouseTaken = false;
      takenKey = undefined;
    }
    if (!isHeld && !takers.key(event)) return;
    takenKey = event.code;
    swallow(event);
  };
  const releaseKey = (event: KeyboardEvent) => {
    if (event.code !== takenKey) return;
    takenKey = undefined;
    swallow(event);
  };
  const pressMouse = (event: PointerEvent) => {
    isMouseTaken = takers.mouse(event);
    if (isMouseTaken) swallow(event);
  };

  const options = { capture: true, signal };
  window.addEventListener('keydown', pressKey, options);
  window.addEventListener('keyup', releaseKey, options);
  window.addEventListener('pointerdown', pressMouse, options);
  for (const type of AFTER_MOUSE_PRESS) {
    window.addEventListener(type, (event) => isMouseTaken && swallow(event), options);
  }
  return () => ended.abort();
}
