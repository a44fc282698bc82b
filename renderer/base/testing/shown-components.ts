import { flushSync, mount, unmount, type Component } from 'svelte';
import { afterEach } from 'vitest';
import { fakeApi } from './fake-api.ts';

let shown: object[] = [];

/** Draws a component on the page, until the test ends. */
export function show<Props extends Record<string, unknown>>(
  component: Component<Props>,
  props: Props,
): void {
  shown.push(mount(component, { target: document.body, props }));
  flushSync();
}

/** Finds a button by its `aria-label`, or by its text if it has none. */
export function findButton(name: string): HTMLButtonElement | undefined {
  return [...document.querySelectorAll('button')].find(
    (button) => (button.ariaLabel ?? readableText(button)).trim() === name,
  );
}

function readableText(element: Element): string {
  const copy = element.cloneNode(true) as Element;
  for (const hidden of copy.querySelectorAll('[aria-hidden=true]')) hidden.remove();
  return copy.textContent;
}

export function press(name: string): void {
  const button = findButton(name);
  if (!button) throw new Error(`There is no button "${name}"`);
  button.click();
  flushSync();
}

/** The second press of a double click. It falls on this button, which the first one has put there. */
export function pressAgain(name: string): void {
  findButton(name)!.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 2 }));
  flushSync();
}

/** Resolves once every request is answered and the page shows the results. */
export async function settled(): Promise<void> {
  flushSync();
  await fakeApi.settled();
  flushSync();
}

afterEach(async () => {
  await Promise.all(shown.map((component) => unmount(component)));
  shown = [];
});
