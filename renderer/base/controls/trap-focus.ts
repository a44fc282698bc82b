const FOCUSABLE = [
  'a[href]',
  'button:not([disabled])',
  'input:not([disabled])',
  'select:not([disabled])',
  'textarea:not([disabled])',
  '[tabindex]:not([tabindex="-1"])',
].join(',');

const TEXT_FIELD = 'input, textarea';

/**
 * Keeps the keyboard focus inside a dialog. The element marked `data-autofocus` gets it first. If
 * none is marked, the first control gets it, or the dialog's own element if the user didn't open
 * the dialog. Returns the function that gives the focus back to where it was.
 */
export function trapFocus(dialog: HTMLElement): () => void {
  const before = document.activeElement;

  const focusable = () =>
    [...dialog.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
      (element) => element.tabIndex >= 0 && element.checkVisibility(),
    );

  const keepInside = (event: KeyboardEvent) => {
    if (event.key !== 'Tab') return;
    const elements = focusable();
    const first = elements[0];
    const last = elements.at(-1);
    const { activeElement } = document;
    if (!first || !last) event.preventDefault();
    else if (event.shiftKey && (activeElement === first || activeElement === dialog)) {
      event.preventDefault();
      last.focus();
    } else if (!event.shiftKey && activeElement === last) {
      event.preventDefault();
      first.focus();
    }
  };

  dialog.addEventListener('keydown', keepInside);
  // The content is there only once the current update has ended.
  queueMicrotask(() => {
    if (!dialog.isConnected) return;
    const marked = dialog.matches('[data-autofocus]')
      ? dialog
      : dialog.querySelector<HTMLElement>('[data-autofocus]');
    const openedByItself = before === document.body || before?.role === 'dialog';
    const first = openedByItself ? dialog : focusable()[0];
    const start = marked ?? first ?? dialog;
    // A player who is typing would press the focused button with the next space.
    const isSafe = !before?.matches(TEXT_FIELD) || start.matches(TEXT_FIELD);
    (isSafe ? start : dialog).focus({ preventScroll: true });
  });

  return () => {
    dialog.removeEventListener('keydown', keepInside);
    if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
  };
}
