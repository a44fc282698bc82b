/*
 * Mounts one test page for each test, opens dialogs on it by name, and sends it made-up key and
 * pointer events. The page reports each dialog that asks to close, and `closed` collects the names
 * in order. The tests compare that list or the focused element with what a user would expect, so a
 * dialog that stays open shows up as an empty list.
 */
import { flushSync, mount, tick, unmount } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import ModalTestPage from '../testing/ModalTestPage.svelte';

let page: ReturnType<typeof mount<Record<string, unknown>, { show(...dialogs: string[]): void }>>;
let closed: string[];

beforeEach(() => {
  closed = [];
  page = mount(ModalTestPage, {
    target: document.body,
    props: { onClose: (dialog: string) => closed.push(dialog) },
  });
});

afterEach(() => unmount(page));

/**
 * The names are the whole set of open dialogs, so a call without names closes them all.
 * `trapFocus` moves the focus in a microtask, and the timeout lets that finish before a test looks
 * at it.
 */
async function show(...dialogs: string[]): Promise<void> {
  flushSync(() => page.show(...dialogs));
  await tick();
  await new Promise((resolve) => setTimeout(resolve));
}

/**
 * The event starts at the focused element and bubbles, as a real key press would. It must be
 * cancelable, or `preventDefault` would leave no trace for handlers further up.
 */
function press(key: string, options: KeyboardEventInit = {}): void {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options });
  (document.activeElement ?? document.body).dispatchEvent(event);
}

const focused = () => document.activeElement?.id;

test.each([
  ['a single dialog closes', ['lower'], ['lower']],
  ['only the later of two closes', ['lower', 'later'], ['later']],
  ['a dialog that can’t be dismissed keeps those below from closing', ['lower', 'locked'], []],
])('Escape: %s', async (_name, dialogs, expected) => {
  await show(...dialogs);
  press('Escape');
  expect(closed).toEqual(expected);
});

test('Escape that only takes back a word being composed in Japanese closes nothing', async () => {
  await show('lower');
  press('Escape', { isComposing: true });
  expect(closed).toEqual([]);
});

test('a screen reader hears what stands below the title', async () => {
  await show('later');
  const ids = document.querySelector('[role=dialog]')!.getAttribute('aria-describedby')!;
  expect(document.getElementById(ids)?.textContent).toBe('Another one needs it.');
});

test('a field that handles Escape keeps its dialog open', async () => {
  await show('lower');
  const field = document.getElementById('lower-last')!;
  // This listener sits on the field itself, so it runs before the event bubbles up to a handler
  // further out.
  field.addEventListener('keydown', (event) => event.preventDefault());
  field.focus();
  press('Escape');
  expect(closed).toEqual([]);
});

test('the keyboard stays inside the dialog, and returns to the opener', async () => {
  document.getElementById('opener')!.focus();
  await show('lower');
  expect(focused()).toBe('lower-first');

  // A scripted Tab doesn't move the focus in the browser. Only the wrap at the first and last
  // control, which `trapFocus` does itself, can be seen here.
  press('Tab', { shiftKey: true });
  expect(focused()).toBe('lower-last');
  press('Tab');
  expect(focused()).toBe('lower-first');

  // The upper dialog remembers the control that was focused in the lower one, so closing them one
  // by one leads back step by step to the opener.
  await show('lower', 'locked');
  expect(focused()).toBe('marked');
  await show('lower');
  expect(focused()).toBe('lower-first');
  await show();
  expect(focused()).toBe('opener');
});

test('a dialog that is opened again while it closes has the keyboard again', async () => {
  document.getElementById('opener')!.focus();
  await show('lower');
  const animate = vi.spyOn(Element.prototype, 'animate').mockImplementation((_frames, options) => {
    const animation = { cancel() {}, currentTime: 0, onfinish: () => {} };
    // The pause before a motion ends at once, the motion itself never.
    const { duration } = options as KeyframeAnimationOptions;
    // The callback waits for a microtask because the caller can set `onfinish` only after
    // `animate` has returned.
    if (!duration) queueMicrotask(() => animation.onfinish());
    return animation as unknown as Animation;
  });
  // The closing motion never ends here, so the next `show` meets a dialog that is still on its way
  // out.
  await show();
  expect(focused()).toBe('opener');
  await show('lower');
  animate.mockRestore();
  expect(focused()).toBe('lower-first');
  press('Escape');
  expect(closed).toEqual(['lower']);
});

test.each([
  ['comes unasked', 'opener', 'unasked'],
  ['comes while somebody writes', 'field', 'lower'],
])('a dialog that %s puts the keyboard at none of its controls', async (_name, before, dialog) => {
  // The focus before opening decides the outcome: `trapFocus` won't move it from a text field to a
  // button, which the next space would press.
  document.getElementById(before)!.focus();
  await show(dialog);
  expect(document.activeElement?.role).toBe('dialog');
});

test('only a press that begins and ends on the backdrop closes', async () => {
  await show('lower');
  const backdrop = document.querySelector('[role="dialog"]')!;
  const inside = document.getElementById('lower-first')!;
  // The click alone doesn't tell where the press began, so the pointerdown is sent first, to an
  // element of its own.
  const pressAndRelease = (from: Element, to: Element) => {
    from.dispatchEvent(new Event('pointerdown', { bubbles: true }));
    to.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  };
  pressAndRelease(inside, backdrop);
  pressAndRelease(inside, inside);
  expect(closed).toEqual([]);
  pressAndRelease(backdrop, backdrop);
  expect(closed).toEqual(['lower']);
});

test('the second press of the double click that opened a dialog does nothing in it', async () => {
  await show('lower');
  const backdrop = document.querySelector('[role="dialog"]')!;
  const button = document.getElementById('lower-first')!;
  const pressed = vi.fn();
  button.addEventListener('click', pressed);
  const click = (target: Element, detail: number) => {
    target.dispatchEvent(new Event('pointerdown', { bubbles: true }));
    return target.dispatchEvent(
      new MouseEvent('click', { bubbles: true, cancelable: true, detail }),
    );
  };
  click(backdrop, 2);
  // `dispatchEvent` returns false if a handler called `preventDefault`, which is also what keeps a
  // link from being followed.
  const mayFollowLinks = click(button, 2);
  expect(mayFollowLinks).toBe(false);
  expect([closed, pressed.mock.calls]).toEqual([[], []]);

  // A double click that began in the dialog counts as a whole.
  click(button, 1);
  click(button, 2);
  expect(pressed).toHaveBeenCalledTimes(2);
});

// The first click lands on what is about to close, the second on what lies below it. `detail`
// carries the click count, so 2 marks the second press of a double click.
test('the second press of the double click that closed a dialog or a list does nothing below', async () => {
  await show('lower');
  const [opener, button, last] = ['opener', 'lower-first', 'lower-last'].map((id) =>
    document.getElementById(id)!,
  );
  const list = document.createElement('div');
  list.setAttribute('popover', 'auto');
  // The list goes right after the button, inside the same dialog, so the second pair tests a
  // popover above a dialog's own control.
  button!.after(list);
  const pressed = vi.fn();
  for (const [above, below] of [
    [last!, opener!],
    [list, button!],
  ] as const) {
    below.addEventListener('click', pressed);
    above.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
    below.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 2 }));
  }
  expect(pressed).not.toHaveBeenCalled();
});
