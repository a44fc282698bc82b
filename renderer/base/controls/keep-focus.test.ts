import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { keepFocus } from './keep-focus.ts';

const DOUBLE_PRESS_MS = 500;

let row: HTMLElement;
let end: void | (() => void);

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  row = document.body.appendChild(document.createElement('div'));
  row.innerHTML = '<button>Console</button><button>Play</button>';
  end = keepFocus(row);
});
afterEach(() => {
  end?.();
  row.remove();
  vi.useRealTimers();
});

/** Presses the second button, which gives way to a busy one and then to another. */
async function playUntilStop({ detail }: { detail: number }): Promise<void> {
  const play = row.children[1] as HTMLElement;
  play.focus();
  play.dispatchEvent(new MouseEvent('click', { bubbles: true, detail }));
  play.outerHTML = '<button disabled>Launching</button>';
  await pass();
  expect(document.activeElement).toBe(document.body);
  row.lastElementChild!.outerHTML = '<button>Stop</button>';
  // A second press of the same key may come this late, and must not press "Stop".
  await pass(DOUBLE_PRESS_MS - 1);
  expect(document.activeElement).toBe(document.body);
  await pass(1);
}

/** Lets the observer see what changed on the page, and then lets the time pass. */
async function pass(ms = DOUBLE_PRESS_MS): Promise<void> {
  await Promise.resolve();
  vi.advanceTimersByTime(ms);
}

test('the keyboard focus moves to the button that replaces the pressed one', async () => {
  await playUntilStop({ detail: 0 });
  expect(document.activeElement?.textContent).toBe('Stop');
});

test('a pointer moves no focus', async () => {
  await playUntilStop({ detail: 1 });
  expect(document.activeElement).toBe(document.body);
});
