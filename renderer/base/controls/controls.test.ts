/*
 * Tests the checkbox, the confirmation dialog, the search bar and the page buttons by sending DOM
 * events and reading the page or the mocks. `show` mounts one component per test, and `afterEach`
 * removes it and restores the real timers. The two tables of key and mouse presses work on bare
 * elements and expect the rules of `ignoreStrayKey` and `ignoreStrayPress` to be in force on the
 * window.
 */
import { createRawSnippet, flushSync, mount, unmount, type Component } from 'svelte';
import { afterEach, expect, test, vi } from 'vitest';
import { until } from '../../../tests/until.ts';
import Checkbox from './Checkbox.svelte';
import ConfirmDialog from './ConfirmDialog.svelte';
import { pageEntries } from './page-entries.ts';
import SearchBar from './SearchBar.svelte';

/**
 * A test that unmounts its component itself must clear this, or `afterEach` would unmount it
 * again.
 */
let shown: object | undefined;

function show<Props extends Record<string, unknown>>(page: Component<Props>, props: Props): void {
  shown = mount(page, { target: document.body, props });
  // Runs pending effects now, so that the component is ready for the first event.
  flushSync();
}

afterEach(async () => {
  if (shown) await unmount(shown);
  shown = undefined;
  vi.useRealTimers();
});

const button = (text: string) =>
  [...document.querySelectorAll('button')].find((each) => each.textContent?.trim() === text)!;

/**
 * Returns false if a handler called `preventDefault`, which the tests take as a sign that the key
 * was used up.
 */
function press(target: Element, key: string, options: KeyboardEventInit = {}): boolean {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options });
  return target.dispatchEvent(event);
}

test('a failed confirmation is shown, and can be tried again', async () => {
  const onConfirm = vi.fn().mockRejectedValue(new Error('The folder is in use'));
  show(ConfirmDialog, { title: 'Delete?', confirmLabel: 'Delete', onConfirm, onClose: () => {} });
  button('Delete').click();
  flushSync();
  // The button is disabled while the promise is pending, so the confirmation can't be sent twice.
  expect(button('Delete').disabled).toBe(true);
  await until(() => {
    expect(document.querySelector('[role="alert"]')?.textContent).toContain('The folder is in use');
  });
  expect(button('Delete').disabled).toBe(false);
});

test('Enter confirms a dialog, unless one of its buttons has the focus', () => {
  const onConfirm = vi.fn();
  const props = { title: 'Delete?', confirmLabel: 'Delete', onConfirm, onClose: () => {} };
  const body = createRawSnippet(() => ({ render: () => '<button>Copy</button>' }));
  show(ConfirmDialog, { ...props, body, confirmOnEnter: true });
  // A synthetic `keydown` doesn't click a button, so a call of `onConfirm` could come only from
  // the dialog's own key handling. "Copy" stands in the body and "Cancel" belongs to the dialog:
  // both must keep Enter for themselves.
  press(button('Copy'), 'Enter');
  press(button('Cancel'), 'Enter');
  press(document.querySelector('h2')!, 'Enter', { shiftKey: true });
  expect(onConfirm).not.toHaveBeenCalled();
  press(document.querySelector('h2')!, 'Enter');
  expect(onConfirm).toHaveBeenCalledOnce();
});

test.each([
  ['button', 'Enter', false],
  ['button', ' ', false],
  ['button', 'ArrowDown', true],
  ['input', 'Enter', false],
  ['input', ' ', true],
  ['textarea', 'Enter', true],
])('in a %s, the held key "%s" repeats: %s', (tag, key, expected) => {
  const element = document.body.appendChild(document.createElement(tag));
  const onKey = vi.fn();
  element.addEventListener('keydown', onKey);
  expect(press(element, key)).toBe(true);
  expect(press(element, key, { repeat: true })).toBe(expected);
  // A stray repeat is stopped at the window, before it reaches the element, so only the first
  // press is heard.
  expect(onKey).toHaveBeenCalledTimes(expected ? 2 : 1);
  element.remove();
});

// The last target is the press under test; those before it set the scene. For `p`, `#add`,
// `#remove`, the first press hits no control, so the second counts and makes `#add` the last
// control. The third is on another control and is dropped.
test.each([
  ['the same button', ['#add', '#add'], true],
  ['another button', ['#add', '#remove'], false],
  ['text that a button had covered', ['#add', 'p'], false],
  ['other text', ['p', 'i'], true],
  ['a button that the first press has missed', ['p', '#add'], true],
  ['another button than the one that was hit at last', ['p', '#add', '#remove'], false],
  ['the box of a label', ['label', 'input'], true],
  ['another button of the same place', ['#back', '#further-back'], true],
])('of quick presses, the last on %s counts: %s %s', (_, presses, expected) => {
  const page = document.body.appendChild(document.createElement('div'));
  page.innerHTML = `
    <button id="add"></button><button id="remove"></button><p></p><i></i>
    <button id="back" data-place="back"></button><button id="further-back" data-place="back"></button>
    <label><input type="checkbox"></label>`;
  // `detail` is both the click count of the event and the position in `presses`, starting at 1.
  // The events have no coordinates, so all lie at 0, 0 and distance never makes one a first press.
  const dispatch = (type: string, detail: number) =>
    page
      .querySelector(presses[detail - 1]!)!
      .dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail }));
  for (let detail = 1; detail < presses.length; detail++) dispatch('click', detail);
  // Added after the earlier presses, so that only the last click and its `dblclick` are counted.
  const heard = vi.fn();
  for (const type of ['click', 'dblclick']) page.addEventListener(type, heard);
  expect(dispatch('click', presses.length)).toBe(expected);
  expect(dispatch('dblclick', presses.length)).toBe(expected);
  expect(heard).toHaveBeenCalledTimes(expected ? 2 : 0);
  page.remove();
});

test('a search is reported once after typing, and clearing wins over what was typed', () => {
  vi.useFakeTimers();
  const onSearchChange = vi.fn();
  show(SearchBar, { searchQuery: 'la', onSearchChange });
  const field = document.querySelector('input')!;
  const type = (text: string) => {
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
  };
  // "lan" is still waiting after 150 ms when "lant" replaces it, and "lant" is reported within 200
  // ms. "lante" is dropped because the button clears the field at once, which reports the empty
  // text.
  type('lan');
  vi.advanceTimersByTime(150);
  type('lant');
  vi.advanceTimersByTime(200);
  type('lante');
  document.querySelector('button')!.click();
  vi.advanceTimersByTime(1000);
  expect(onSearchChange.mock.calls).toEqual([['lant'], ['']]);
});

test('Escape takes away what was just typed, and only then closes what is around the search', () => {
  const onSearchChange = vi.fn();
  show(SearchBar, { searchQuery: '', onSearchChange });
  const field = document.querySelector('input')!;
  field.value = 'lan';
  field.dispatchEvent(new Event('input', { bubbles: true }));
  // False: the field has used the key, and `handleKey` of the layers ignores such an event. The
  // second Escape finds an empty field and passes through, so it can close a dialog around it.
  expect(press(field, 'Escape')).toBe(false);
  flushSync();
  expect(field.value).toBe('');
  expect(onSearchChange.mock.calls).toEqual([['']]);
  expect(press(field, 'Escape')).toBe(true);
});

test('a search field that is gone before the typing pause ends searches nothing more', async () => {
  vi.useFakeTimers();
  const onSearchChange = vi.fn();
  show(SearchBar, { searchQuery: '', onSearchChange });
  const field = document.querySelector('input')!;
  field.value = 'lan';
  field.dispatchEvent(new Event('input', { bubbles: true }));
  await unmount(shown!);
  shown = undefined;
  // Goes well past the typing pause, so a timer that outlived the component would show up as a
  // call.
  vi.advanceTimersByTime(1000);
  expect(onSearchChange).not.toHaveBeenCalled();
});

test('a checkbox with its own `onClick` passes the Shift key on, and doesn’t change by itself', () => {
  const onClick = vi.fn();
  show(Checkbox, { onClick });
  const box = document.querySelector('[role="checkbox"]')!;
  press(box, ' ', { shiftKey: true });
  flushSync();
  expect(onClick.mock.calls[0]![0].shiftKey).toBe(true);
  // With `onClick`, the state is left to the owner, who didn't change it here.
  expect(box.getAttribute('aria-checked')).toBe('false');
});

// `null` is a gap between page buttons. It can hide a single page: on page 4 of 7, the gaps hide
// only 2 and 6. With 6 pages, there is no gap.
test.each([
  [1, 6, [1, 2, 3, 4, 5, 6]],
  [1, 7, [1, 2, 3, 4, null, 7]],
  [4, 7, [1, null, 3, 4, 5, null, 7]],
  [5, 7, [1, null, 4, 5, 6, 7]],
])('the page buttons on page %i of %i', (current, total, expected) => {
  expect(pageEntries(current, total)).toEqual(expected);
});
