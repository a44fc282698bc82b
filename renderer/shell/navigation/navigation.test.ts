/*
 * Tests the navigation's components, mounted in the test document, with `fakeApi` in place of the
 * bridge. The stores are shared by the whole file: they are connected to events once at the top,
 * and `afterEach` unmounts the components and clears the state that tests leave behind. A test
 * loads instances, shows a component and then presses buttons or fires events. Before it reads the
 * document, it lets pending calls end with `fakeApi.settled` and has Svelte apply changes with
 * `flushSync`.
 */
import { flushSync, mount, tick, unmount, type Component } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { until } from '../../../tests/until.ts';
import { authStore } from '../../accounts/signin/auth-store.svelte.ts';
import { updaterStore } from '../../base/background/updater-store.svelte.ts';
import { layoutStore } from '../../base/preferences/layout-store.svelte.ts';
import {
  navigateTo,
  navigateToDetail,
  navigationStore,
} from '../../base/routing/navigation-store.svelte.ts';
import { fakeApi } from '../../base/testing/fake-api.ts';
import { sampleInstance, sampleUpdaterStatus } from '../../base/testing/sample-records.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { gameStore } from '../../library/games/game-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import ClassicSidebar from './ClassicSidebar.svelte';
import PlayButton from './PlayButton.svelte';
import { greetingOf } from './greeting.ts';
import MainContent from './MainContent.svelte';
import NavigationSidebar from './NavigationSidebar.svelte';
import TitleBar from './TitleBar.svelte';

// Connects the stores to events, so that what `fakeApi.fire` sends reaches the components through
// them.
gameStore.initializeListeners();
downloadsStore.initializeListeners();
updaterStore.initialize();

/**
 * What `show` has mounted, for `afterEach` to unmount.
 */
let pages: object[] = [];

beforeEach(() => {
  // Tests have no layout: every element counts as this high.
  vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(480);
  // Assigned and not spied on, so `restoreAllMocks` leaves these two in place.
  HTMLElement.prototype.showPopover = () => {};
  HTMLElement.prototype.hidePopover = () => {};
});

afterEach(async () => {
  // Comes before the stores are cleared, so that no mounted component reacts to that.
  await Promise.all(pages.map((page) => unmount(page)));
  pages = [];
  gameStore.runningInstances.clear();
  gameStore.installationStatusCache.clear();
  downloadsStore.instanceDownloads.clear();
  layoutStore.selectInstance(null);
  vi.restoreAllMocks();
  vi.useRealTimers();
});

function show<Props extends Record<string, unknown>>(
  component: Component<Props>,
  props: Props,
): void {
  pages.push(mount(component, { target: document.body, props }));
  // Runs the effects now, so the document can be read right after `show`.
  flushSync();
}

async function load(...instances: InstanceRecord[]): Promise<void> {
  // The answer must be set before `initialize` asks for it.
  fakeApi.answer({ instances: { initialize: () => instances } });
  await instancesStore.initialize();
  await authStore.initialize();
}

const worlds = (length: number) =>
  Array.from({ length }, (_, index) => sampleInstance({ id: `i${index}`, name: `World ${index}` }));

/**
 * An element's label wins over its text. The `!` only satisfies the type checker: a button that
 * isn't there gives undefined, and some tests expect just that.
 */
const button = (name: string) =>
  [...document.querySelectorAll('button')].find(
    (each) => (each.ariaLabel ?? each.textContent).trim() === name,
  )!;

const texts = (selector: string) =>
  [...document.querySelectorAll(selector)].map((element) => element.textContent.trim());

test.each([
  [11, 14, 'Happy Birthday Tarnwick'],
  [11, 16, ''],
  [12, 31, 'Happy New Year'],
  [1, 1, 'Happy New Year'],
])('the greeting of month %i, day %i is "%s"', (month, day, expected) => {
  // `Date` counts months from 0, so November is passed as 10, and `greetingOf` adds the 1 again.
  expect(greetingOf(new Date(2027, month - 1, day))).toBe(expected);
});

test('the update button says what a press does', async () => {
  show(TitleBar, {});
  const follow = (fields: Parameters<typeof sampleUpdaterStatus>[0]) => {
    fakeApi.fire('updater:status-changed', sampleUpdaterStatus(fields));
    flushSync();
  };
  expect(button('Update now')).toBeUndefined();
  follow({ phase: 'available' });
  button('Update now').click();
  follow({ phase: 'downloading', downloadProgress: 42 });
  // While the download runs, the button only shows progress and can't be pressed.
  expect(button('Downloading update... 42%').disabled).toBe(true);
  follow({ phase: 'downloaded' });
  button('Restart to install').click();
  // The phase is the same as before. An install that can't be written to is what turns the restart
  // into a move.
  follow({ phase: 'downloaded', readOnlyInstall: true });
  button('Move to Applications').click();
  follow({ phase: 'available', disabled: true });
  // `disabled` hides the button even though an update is available.
  expect(button('Update now')).toBeUndefined();
  await fakeApi.settled();
  // Three presses, each with one call of its own, so no press also set off another step.
  expect([
    fakeApi.calls('updater.downloadAndInstall').length,
    fakeApi.calls('updater.installAndRestart').length,
    fakeApi.calls('updater.moveToApplications').length,
  ]).toEqual([1, 1, 1]);
});

test('the game card offers what the instance needs next', async () => {
  const meadow = sampleInstance({ gameType: 'fabric' });
  const installed = { value: false };
  fakeApi.answer({
    game: {
      isInstalled: () => ({ installed: installed.value }),
      // The press on "Install" ends up here, and from then on `isInstalled` says yes.
      repair: () => {
        installed.value = true;
        return { success: true };
      },
      launch: () => ({ success: true }),
    },
  });
  await load(meadow);
  show(PlayButton, { instance: meadow });
  // Joins the lines of the card into one by turning each run of white space into a single space.
  const card = () => texts('button')[0]!.replace(/\s+/g, ' ');
  const settled = async () => {
    await fakeApi.settled();
    flushSync();
  };

  // Read before `isInstalled` has been answered.
  expect(card()).toBe('Checking... Fabric 1.21.4');
  await settled();
  expect(card()).toBe('Install Not installed');
  document.querySelector('button')!.click();
  await settled();
  expect(card()).toBe('Play Fabric 1.21.4');

  fakeApi.fire('game:state-changed', { instanceId: 'another', state: 'launching' });
  flushSync();
  // Another instance that is launching blocks this button. Once that one is running, the press
  // below works again.
  expect(document.querySelector('button')!.disabled).toBe(true);
  fakeApi.fire('game:state-changed', { instanceId: 'another', state: 'running' });
  flushSync();
  document.querySelector('button')!.click();
  await settled();
  // No event for this instance has been fired yet, so the press alone brings up this state.
  expect(card()).toBe('Launching... Fabric 1.21.4');
  fakeApi.fire('game:state-changed', { instanceId: 'meadow', state: 'running' });
  flushSync();
  expect(card()).toBe('Stop Fabric 1.21.4');
  // The second press of a double click on "Play", which falls on "Stop".
  const secondPress = new MouseEvent('click', { bubbles: true, detail: 2 });
  // `detail` counts the clicks of a series, and the 2 is what marks this press as the second of a
  // double click.
  document.querySelector('button')!.dispatchEvent(secondPress);
  expect(fakeApi.calls('game.stop')).toEqual([]);
  document.querySelector('button')!.click();
  await settled();
  expect(fakeApi.calls('game.stop')).toEqual([['meadow']]);
});

test('after a failure, the play button asks again whether the game is installed', async () => {
  // Only intervals are faked. Other timers stay real, so waiting for them still works.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const isDown = { value: true };
  fakeApi.answer({
    game: {
      isInstalled: () => {
        if (isDown.value) throw new Error('busy');
        return { installed: true };
      },
    },
  });
  show(PlayButton, { instance: sampleInstance() });
  await fakeApi.settled();
  isDown.value = false;
  // The repeated question comes within these five seconds.
  vi.advanceTimersByTime(5000);
  await fakeApi.settled();
  flushSync();
  vi.advanceTimersByTime(20_000);
  await fakeApi.settled();
  expect(texts('button')[0]).toMatch(/^Play/);
  // The failed question and one repeat. The 20 seconds after the answer added no third, so the
  // asking stops once the state is known.
  expect(fakeApi.calls('game.isInstalled')).toHaveLength(2);
});

test('the classic sidebar selects, opens and launches instances', async () => {
  fakeApi.answer({
    game: { isInstalled: () => ({ installed: true }), launch: () => ({ success: true }) },
  });
  await load(sampleInstance({ id: 'a', name: 'A' }), sampleInstance({ id: 'b', name: 'B' }));
  show(ClassicSidebar, { onNavigate: () => {} });
  const row = button('B');
  row.click();
  flushSync();
  expect(layoutStore.selectedInstance).toBe('b');
  expect(row.getAttribute('aria-current')).toBe('true');
  // With this setting off, a click selects the instance but doesn't leave the dashboard.
  expect(navigationStore.page).toBe('dashboard');

  layoutStore.setOpenDetailsOnInstanceClick(true);
  row.click();
  expect(navigationStore.params).toEqual({ type: 'instance', slug: 'b' });
  // `afterEach` doesn't reset this setting, so the test does it itself.
  layoutStore.setOpenDetailsOnInstanceClick(false);

  const doubleClick = () => new MouseEvent('dblclick', { bubbles: true, detail: 2 });
  // The first press was for something else that lay over this row.
  button('A').dispatchEvent(doubleClick());
  // This row was clicked above, unlike 'A', so here the double click launches the instance.
  row.dispatchEvent(doubleClick());
  await fakeApi.settled();
  expect(fakeApi.calls('game.launch')).toEqual([['b']]);
});

test('only the rows in sight are drawn, and the arrow keys reach all others', async () => {
  await load(...worlds(500));
  show(NavigationSidebar, { onNavigate: () => {} });
  await tick();
  // 500 instances at a height of 480 give fewer than 30 rows.
  expect(document.querySelectorAll('li').length).toBeLessThan(30);
  // The whole list is one stop for the Tab key, and the arrow keys move within it.
  expect(document.querySelectorAll('li button[tabindex="0"]')).toHaveLength(1);

  document.querySelector<HTMLElement>('li button')!.focus();
  // Starts at World 0. The second 'ArrowDown' is pressed on the last row and stays there, so the
  // list doesn't wrap around to the top.
  for (const [key, expected] of [
    ['ArrowDown', 'World 1'],
    ['End', 'World 499'],
    ['ArrowDown', 'World 499'],
    ['ArrowUp', 'World 498'],
  ] as const) {
    document.activeElement!.dispatchEvent(
      new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }),
    );
    // The row to be focused may not be drawn yet, as with World 499 after 'End', so the focus
    // can't be checked at once.
    await fakeApi.settled();
    expect(document.activeElement?.ariaLabel).toBe(expected);
  }
});

test('nothing scrolls under the mouse, where a double click would start the neighbour', async () => {
  await load(...worlds(50));
  show(NavigationSidebar, { onNavigate: () => {} });
  await tick();
  const scroller = document.querySelector('.scroller')!;
  // Plays a mouse that rests on the list, by answering yes to whatever selector the list is
  // matched against.
  const isPointed = vi.spyOn(scroller, 'matches').mockReturnValue(true);
  button('World 10').click();
  flushSync();
  // The click has selected the row, but scrolling to it waits until the mouse has left.
  expect(scroller.scrollTop).toBe(0);

  const leave = () => {
    // Order matters: the list must no longer count as pointed at when it hears that the mouse has
    // left.
    isPointed.mockReturnValue(false);
    scroller.dispatchEvent(new PointerEvent('pointerleave', { pointerType: 'mouse' }));
  };
  leave();
  expect(scroller.scrollTop).toBeGreaterThan(0);

  // A player who scrolls on meanwhile stays there.
  isPointed.mockReturnValue(true);
  button('World 11').click();
  flushSync();
  // Changing `scrollTop` and firing the event by hand plays the player's own scrolling, which
  // cancels the scroll that was waiting.
  scroller.scrollTop = 7;
  scroller.dispatchEvent(new Event('scroll'));
  leave();
  expect(scroller.scrollTop).toBe(7);
});

test('the list scrolls to the current row even while the mouse rests on it', async () => {
  await load(...worlds(50));
  show(NavigationSidebar, { onNavigate: () => {} });
  await tick();
  const scroller = document.querySelector('.scroller')!;
  vi.spyOn(scroller, 'matches').mockReturnValue(true);
  // Here the change comes from outside the list and not from a press on a row, so nothing waits
  // for the mouse to leave.
  navigateToDetail('instance', 'i30');
  flushSync();
  expect(scroller.scrollTop).toBeGreaterThan(0);
});

test('the navigation shows "Friends" only for Microsoft accounts', async () => {
  await load();
  show(NavigationSidebar, { onNavigate: () => {} });
  expect(button('Friends')).toBeDefined();
  const account = { id: 'b', type: 'offline', username: 'Steve', uuid: 'b' } as const;
  // The event replaces the active account, and the entry has to go without the sidebar being shown
  // again.
  fakeApi.fire('auth:state-changed', { accounts: [account], activeAccount: account });
  flushSync();
  await until(() => expect(button('Friends')).toBeUndefined());
});

test('a second press does nothing on the page that the first one opened, but "Back" takes both', async () => {
  navigateTo('library');
  navigateToDetail('server', 'valley');
  show(MainContent, { currentPage: 'detail' as const });
  await until(() => expect(button('Back')).toBeDefined());
  // Returns what `dispatchEvent` returns: false if a listener has called `preventDefault`, which
  // takes effect only because the event is cancelable.
  const click = (target: Element, detail: number, clientX = 0) =>
    target.dispatchEvent(
      new MouseEvent('click', { bubbles: true, cancelable: true, detail, clientX }),
    );
  const page = document.querySelector('.page-scroll')!;
  // No page was opened between these two presses, so the second passes like the first.
  expect([click(page, 1), click(page, 2)]).toEqual([true, true]);
  navigateToDetail('server', 'harbour');
  flushSync();
  // Now a page has opened since the first press. The second is stopped anywhere on it, even on
  // "Back".
  expect([click(page, 2), click(button('Back'), 2)]).toEqual([false, false]);
  // The first press there began a drag, and wasn't reported.
  expect(click(page, 2, 200)).toBe(true);

  click(button('Back'), 1);
  flushSync();
  // The first "Back" leads from 'harbour' to the page before it.
  expect(navigationStore.params?.slug).toBe('valley');
  click(button('Back'), 2);
  // The second press counts too, since the first was on "Back" itself. It leads to the list of
  // servers, although 'library' was the page opened before 'valley'.
  expect(navigationStore.page).toBe('servers');
});
