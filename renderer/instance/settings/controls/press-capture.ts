/** The events that follow a press. What takes the press takes these, too. */
const AFTER_MOUSE_PRESS = ['mousedown', 'pointerup', 'mouseup', 'click', 'auxclick', 'contextmenu'];

interface PressTakers {
  /** Each returns whether it takes the press, so that nothing else on the page sees it. */
  key: (event: KeyboardEvent) => boolean;
  mouse: (event: PointerEvent) => boolean;
}

/** Offers every press in the window before anything else gets it. Returns the function that ends it. */
export function capturePresses(takers: PressTakers): () => void {
  let takenKey: string | undefined;
  let isMouseTaken = false;
  const ended = new AbortController();
  const { signal } = ended;

  const swallow = (event: Event) => {
    // After a prevented `pointerdown` no `mousedown` comes, and its effects couldn't be prevented.
    if (event.type !== 'pointerdown') event.preventDefault();
    event.stopImmediatePropagation();
  };
  const pressKey = (event: KeyboardEvent) => {
    // A held key repeats its event: what took the first one takes all.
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
