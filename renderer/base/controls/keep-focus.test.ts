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
  // A second press of the same key still finds nothing to end.
  await pass(DOUBLE_PRESS_MS - 1);
  expect(document.activeElement).toBe(document.body);
  await pass(1);
}

/** What changed on the page is known first. */
async function pass(ms = DOUBLE_PRESS_MS): Promise<void> {
  await Promise.resolve();
  vi.advanceTimersByTime(ms);
}

test('the keyboard goes on with what takes the place of its button', async () => {
  await playUntilStop({ detail: 0 });
  expect(document.activeElement?.textContent).toBe('Stop');
});

test('a pointer moves no focus', async () => {
  await playUntilStop({ detail: 1 });
  expect(document.activeElement).toBe(document.body);
});
