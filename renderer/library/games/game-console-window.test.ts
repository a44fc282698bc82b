/*
 * Checks the console window as a reader sees it, by the text of the page. Each test mounts the
 * window for one instance whose fake session already runs with two lines, then fires game events
 * at it. The log, its counts and the crash hint must follow that instance alone and start afresh
 * with each run.
 */
import { mount, tick, unmount } from 'svelte';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { GameStateChanged } from '../../../bridge/records/game.ts';
import { until } from '../../../tests/until.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleInstance } from '../../base/testing/sample-records.ts';
import GameConsoleWindow from './GameConsoleWindow.svelte';

let page: ReturnType<typeof mount>;

beforeEach(() => {
  fakeApi.answer({
    game: { getSession: () => ({ state: 'running', lines: ['[INFO] one', '[WARN] two'] }) },
    instances: {
      getDefaultVersionId: (id) => (id === 'latest-release' ? '1.21.4' : null),
    },
  });
  page = mount(GameConsoleWindow, {
    target: document.body,
    props: { instanceId: 'latest-release' },
  });
});

afterEach(() => unmount(page));

const text = () => document.body.textContent.replace(/\s+/g, ' ');

async function change(event: Partial<GameStateChanged> & Pick<GameStateChanged, 'state'>) {
  fakeApi.fire('game:state-changed', { instanceId: 'latest-release', ...event });
  await tick();
}

test('the window shows its instance, and forgets the log when a new run begins', async () => {
  await until(() => expect(text()).toContain('Running • 1.21.4'));
  expect(text()).toContain('Latest release');
  expect(text()).toMatch(/2 lines.*Warnings: 1.*Info: 1/);

  // Output and a new run of another instance must leave this log alone: it grows from 2 lines to
  // 3, and isn't emptied.
  fakeApi.fire('game:output', { instanceId: 'meadow', lines: ['lost'], timestamp: 0 });
  fakeApi.fire('game:output', { instanceId: 'latest-release', lines: ['three'], timestamp: 0 });
  await change({ instanceId: 'meadow', state: 'scanning' });
  await change({ state: 'crashed', crashHint: 'The file is missing' });
  expect(text()).toMatch(/Crashed.*3 lines.*The file is missing/);

  await change({ state: 'scanning' });
  expect(text()).toMatch(/Scanning mods.*0 lines/);
  expect(text()).not.toContain('The file is missing');
});

test('another name of the instance reaches its window', async () => {
  await until(() => expect(text()).toContain('Latest release'));
  fakeApi.answer({
    instances: { get: () => sampleInstance({ id: 'latest-release', name: 'The newest' }) },
  });
  // The event carries no instances; the new name arrives because the window asks for its instance
  // again.
  fakeApi.fire('instances:state-changed', { instances: [] });
  await until(() => expect(text()).toContain('The newest'));
  expect(text()).toContain('Running • 1.21.4');
});

test('the log of a new run scrolls to its end, wherever the reader was in the last one', async () => {
  await until(() => expect(text()).toContain('2 lines'));
  const log = document.querySelector('.overflow-y-auto')!;
  const jumps = () => document.querySelectorAll('[aria-label="Scroll to end"]').length;
  Object.defineProperties(log, { scrollHeight: { value: 900 }, clientHeight: { value: 100 } });
  // With 900 of content and 100 in view, 800 is the very end and 0 is far above it, so the reader
  // has left the end and a second jump button appears.
  for (const top of [800, 0]) {
    log.scrollTop = top;
    log.dispatchEvent(new Event('scroll'));
  }
  await tick();
  expect(jumps()).toBe(2);

  await change({ state: 'stopped' });
  await change({ state: 'scanning' });
  fakeApi.fire('game:output', { instanceId: 'latest-release', lines: ['new'], timestamp: 0 });
  await tick();
  expect(text()).toContain('1 lines');
  // Back to one button: the new run follows its end again, although the last one was left at the
  // top.
  await until(() => expect(jumps()).toBe(1));
});
