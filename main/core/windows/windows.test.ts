/*
 * Tests the windows, the tray, the jump list and the pages' requests together on a recording
 * platform. Before each test the settings, platform and providers are set up afresh, and a page is
 * opened whose `api` sends requests as a real page would. Tests then change the platform's
 * screens, tray or arguments and read back what its windows and shell recorded. The window state
 * file isn't reset here, so a test that depends on its content writes it first or works on from
 * what it saved itself.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { Api } from '../../../bridge/api.ts';
import { gamesThatRun } from '../../../tests/games.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { openPage } from '../../../tests/page.ts';
import type { Bounds, Display } from '../../platform/platform.ts';
import type { RecordingWindow } from '../../platform/recording-windows.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { withWorldsLock } from '../instance-lock.ts';
import { WINDOW_STATE_FILE } from '../paths.ts';
import { provideGames, provideImports, provideInstallations, provideSignIns } from '../registry.ts';
import { restartNow } from '../restart.ts';
import { appSettings } from '../settings.ts';
import { getUpdateManager } from '../updater/updater-service.ts';
import { JumpListManager } from './jump-list.ts';
import {
  createMainWindow,
  focusMainWindow,
  quitOnceWritten,
  showMainWindow,
  showMainWindowMinimized,
} from './main-window.ts';
import { registerAppWindowRequests } from './requests.ts';
import { TrayManager } from './tray.ts';

/**
 * A copy taken before any test runs. The tests change the shared `appSettings` object itself, so
 * its values are put back from here.
 */
const defaults = structuredClone({ ...appSettings });
let platform: RecordingPlatform;
let api: Api;
let running: string[];
let isImporting: boolean;

beforeEach(() => {
  Object.assign(appSettings, defaults);
  platform = new RecordingPlatform();
  api = openPage(platform);
  // The callbacks read `running` and `isImporting` when they are called. A test can therefore
  // assign these later, even after the main window exists.
  provideGames(() => gamesThatRun(() => running));
  running = [];
  provideImports(() => ({ isAnyRunning: () => isImporting }));
  isImporting = false;
  provideInstallations(() => ({ isInstalling: () => false, getAllJobs: () => [] }));
  provideSignIns(() => ({ isSigningIn: false }));
  registerAppWindowRequests();
});

const openMain = (): RecordingWindow => createMainWindow() as RecordingWindow;

/**
 * The work area equals the whole screen, as if no taskbar took any room.
 */
function display(bounds: Bounds, isPrimary = true): Display {
  return { bounds, workArea: bounds, isPrimary };
}

describe('the main window', () => {
  // The wish to minimise to the tray counts only while an icon is shown. The second row has the
  // wish but no icon, so closing really closes the window.
  test.each([
    ['with a tray icon', { hasTray: true, minimizeToTray: true }, 'is hidden'],
    ['without a tray icon', { hasTray: false, minimizeToTray: true }, 'ends'],
    ['when the player wants it so', { hasTray: true, minimizeToTray: false }, 'ends'],
  ])('closed %s, it $2', async (_when, { hasTray, minimizeToTray }, outcome) => {
    appSettings.minimizeToTray = minimizeToTray;
    platform.shell.hasTray = hasTray;
    await new TrayManager({
      show: focusMainWindow,
      showMinimized: () => {},
      quit: () => {},
    }).create();
    const window = openMain();
    window.close();
    expect(window).toMatchObject({ isVisible: false, isDestroyed: outcome === 'ends' });
    // Only a hidden window can be brought back, so the tray's menu is tried in the first case
    // alone.
    if (outcome === 'ends') return;
    platform.shell.clickTrayMenu('Show Tarnwick');
    expect(window).toMatchObject({ isVisible: true, isFocused: true });
  });

  test('closed while a game runs, it doesn’t end the program', () => {
    // Skips the tray branch of the close handler, so that `closeAfterLastGame` gets to decide.
    appSettings.minimizeToTray = false;
    running = ['one'];
    const window = openMain();
    window.close();
    expect(window.isDestroyed).toBe(false);
  });

  test.each([
    ['closed', (window: RecordingWindow) => window.close()],
    ['left by the menu of the tray', quitOnceWritten],
  ])('%s during an import and a copy, it ends the program only after both', async (_how, leave) => {
    // Must come before the window and tray are created, so that timers started from then on follow
    // `advanceTimersByTime`.
    vi.useFakeTimers();
    appSettings.minimizeToTray = false;
    isImporting = true;
    const window = openMain();
    platform.shell.hasTray = false;
    const actions = { show() {}, showMinimized: showMainWindowMinimized, quit() {} };
    await new TrayManager(actions).create();
    leave(window);
    // Well past the 20 seconds of patience for a missing tray. The window was visible when the
    // tray manager started, so it isn't taken for a lost one and stays hidden.
    vi.advanceTimersByTime(60_000);
    expect([window.isDestroyed, window.isVisible, platform.app.quits]).toEqual([false, false, 0]);
    const copying = Promise.withResolvers<void>();
    // The copy starts before the import ends, so there is no idle moment between the two in which
    // the program could quit.
    const copied = withWorldsLock('my-game', () => copying.promise);
    isImporting = false;
    vi.advanceTimersByTime(60_000);
    expect(platform.app.quits).toBe(0);
    copying.resolve();
    await copied;
    vi.advanceTimersByTime(1000);
    expect(platform.app.quits).toBe(1);
    vi.useRealTimers();
  });

  test('starts in the tray only when the login item and the settings say so', () => {
    vi.spyOn(process, 'argv', 'get').mockReturnValue(['node', 'entry.ts', '--hidden']);
    // The argument alone doesn't hide the window. Both login settings must be on as well, as in
    // the second half.
    expect(openMain().isVisible).toBe(true);
    Object.assign(appSettings, { autoLaunch: true, autoLaunchMinimized: true });
    expect(openMain().isVisible).toBe(false);
    vi.restoreAllMocks();
  });

  // Each row gives the window's state before the restart and what is expected after it. A window
  // behind others comes back minimised, and one in front comes back unminimised.
  test.each<[string, (window: RecordingWindow) => void, Partial<RecordingWindow>]>([
    ['in the tray', (window) => window.hide(), { isVisible: false }],
    ['minimised', (window) => window.minimize(), { isVisible: true, isMinimized: true }],
    ['behind others', (window) => window.blur(), { isVisible: true, isMinimized: true }],
    ['in front', () => {}, { isVisible: true, isMinimized: false }],
  ])('that was %s gets in nobody’s way when an update restarts it', (_where, put, expected) => {
    const window = openMain();
    put(window);
    expect(restartNow).toThrow();
    window.destroy();
    // The arguments recorded for the relaunch become those of the next start, which is how the old
    // window's state reaches the new one.
    vi.spyOn(process, 'argv', 'get').mockReturnValue(['node', 'x', ...platform.app.relaunchArgs]);
    vi.spyOn(getUpdateManager(), 'consumeUnattendedRelaunch').mockReturnValueOnce(true);
    expect(openMain()).toMatchObject(expected);
    // However quietly the window came back, an explicit request must still show, restore and focus
    // it.
    showMainWindow();
    const shown = platform.windows.list().at(-1);
    expect(shown).toMatchObject({ isVisible: true, isMinimized: false, isFocused: true });
    vi.restoreAllMocks();
  });

  test('started in a tray that never appears, it shows itself', async () => {
    vi.spyOn(process, 'argv', 'get').mockReturnValue(['node', 'entry.ts', '--hidden']);
    Object.assign(appSettings, { autoLaunch: true, autoLaunchMinimized: true });
    const window = openMain();
    // The arguments are read while the window is created, so the mock has done its work by now.
    vi.restoreAllMocks();
    platform.shell.hasTray = false;
    const clock = new ManualClock();
    const actions = { show: focusMainWindow, showMinimized: showMainWindowMinimized, quit() {} };
    await new TrayManager(actions, clock).create();
    // No window is visible when `create` runs, so the manager sets its timer. It shows the window
    // only after 20 seconds, and then minimised.
    expect(window.isVisible).toBe(false);
    clock.advance(60_000);
    expect([window.isVisible, window.isMinimized]).toEqual([true, true]);
  });

  const screen = { x: 0, y: 0, width: 1920, height: 1080 };
  const small = { x: 0, y: 0, width: 1024, height: 600 };

  const large = { width: 1400, height: 800 };

  // At x = 1820 exactly 1920 - 1820 = 100 pixels can be seen, which is just enough. At 1821 only
  // 99 remain, so the stored place is dropped and the platform chooses one, while the size is
  // kept. On the small screen 1400 × 800 shrinks to 1024 × 600.
  test.each<[string, object | '{', Bounds, Bounds]>([
    ['as it was left', { x: 9, y: 8, ...large }, screen, { x: 9, y: 8, ...large }],
    [
      'where enough of it can be seen',
      { x: 1820, y: 0, ...large },
      screen,
      { x: 1820, y: 0, ...large },
    ],
    [
      'elsewhere when too little of it could be seen',
      { x: 1821, y: 0, ...large },
      screen,
      { x: 0, y: 0, ...large },
    ],
    ['no larger than the screen', { x: 0, y: 0, ...large }, small, small],
    ['as at first after a damaged file', '{', screen, { x: 0, y: 0, width: 1280, height: 720 }],
  ])('opens %s', (_how, stored, workArea, expected) => {
    const text = stored === '{' ? stored : JSON.stringify({ ...stored, maximized: false });
    writeFileSync(WINDOW_STATE_FILE, text);
    // The screens must be set before the window opens, because the keeper reads them in its
    // constructor.
    platform.screen.change([display(workArea)]);
    expect(openMain().getBounds()).toEqual(expected);
  });

  test('keeps its normal place while it is maximised, and is found again after a screen has gone', () => {
    const second = { x: 1920, y: 0, width: 1920, height: 1080 };
    const both = [display(screen), display(second, false)];
    platform.screen.change(both);
    const window = openMain();
    // Past the screen's edge, as a window lies on Windows that fills a part of it.
    const place = { x: 1913, y: 0, width: 1294, height: 1087 };
    // It starts 7 pixels left of the second screen and is 1087 high on a height of 1080. Those 7
    // extra pixels are within the 16 allowed for borders, so it counts as fitting.
    window.setBounds(place);
    // While the window is hidden the keeper neither moves it nor notes the new layout. When it is
    // shown, the screens equal the remembered ones again, so it keeps its place.
    window.hide();
    platform.screen.change([display(small)]);
    platform.screen.change([...both]);
    window.show();
    expect(window.getBounds()).toEqual(place);
    platform.screen.change([display(small)]);
    // The place is now off every screen. Centring first cuts the size to 1024 × 600, which fills
    // the small screen and gives x = 0 and y = 0.
    expect(window.getBounds()).toEqual(small);

    // In each of these states the window can't be placed when the screen goes, so it must be moved
    // on its return.
    for (const [leave, comeBack] of [
      ['hide', 'show'],
      ['minimize', 'restore'],
      ['maximize', 'restore'],
    ] as const) {
      // The window is visible here, so the keeper remembers both screens. Without that, the later
      // loss of one wouldn't count as a change.
      platform.screen.change(both);
      window.setBounds(place);
      window[leave]();
      platform.screen.change([display(small)]);
      window[comeBack]();
      expect(window.getBounds()).toEqual(small);
    }

    // The second screen came while the window was minimised, and goes after the window moved there.
    window.minimize();
    platform.screen.change(both);
    // Coming back must make the keeper note the second screen. If it still remembered only the
    // small one, the last change would look like none and the window would stay out of sight.
    window.restore();
    window.setBounds(place);
    platform.screen.change([display(small)]);
    expect(window.getBounds()).toEqual(small);

    // It fills the left half of the first screen, as on Windows, and the second screen goes.
    const half = { x: -7, y: 0, width: 974, height: 1087 };
    platform.screen.change(both);
    window.setBounds(half);
    platform.screen.change([display(screen)]);
    // The window reaches 7 pixels past the left edge and 7 in height, but 967 pixels of its width
    // lie on the remaining screen. It is findable and fits, so it isn't moved.
    expect(window.getBounds()).toEqual(half);

    // A game has lowered the resolution, and restores it once the player has left the game.
    platform.screen.change([display(screen)]);
    window.setBounds({ x: 5, y: 6, width: 1300, height: 900 });
    window.minimize();
    platform.screen.change([display(small)]);
    // 1300 × 900 is too large for 1024 × 600, yet 1019 × 594 pixels of it can be seen. Such a
    // window is left alone, and the old layout then returns unchanged.
    window.restore();
    platform.screen.change([display(screen)]);
    expect(window.getBounds()).toEqual({ x: 5, y: 6, width: 1300, height: 900 });

    window.close();
    const maximized = openMain();
    maximized.maximize();
    maximized.close();
    // Saving a maximised window changes only the flag. The bounds are still those of the normal
    // window closed before, so restoring it later has a size to return to.
    expect(JSON.parse(readFileSync(WINDOW_STATE_FILE, 'utf8'))).toEqual({
      x: 5,
      y: 6,
      width: 1300,
      height: 900,
      maximized: true,
    });
    expect(openMain().isMaximized).toBe(true);
  });
});

test('each instance has one console window', async () => {
  await api.windowControls.openConsole('my-game');
  await api.windowControls.openConsole('my-game');
  await api.windowControls.openConsole('other');
  // The page opened before each test has a window too, so the consoles are picked out by their
  // page.
  const consoles = platform.windows.list().filter(({ options }) => options.page === 'console.html');
  expect(consoles.map(({ options }) => options.query)).toEqual([
    { instanceId: 'my-game' },
    { instanceId: 'other' },
  ]);
  // A game that starts puts all windows out of the way.
  consoles[0]!.hide();
  consoles[1]!.minimize();
  // Asking again must undo both hiding and minimising without making new windows.
  for (const instanceId of ['my-game', 'other']) await api.windowControls.openConsole(instanceId);
  for (const window of consoles)
    expect(window).toMatchObject({ isVisible: true, isMinimized: false });
  consoles[0]!.close();
  await api.windowControls.openConsole('my-game');
  // Closing removed the map's entry, so the request made a new window, which is the last one made.
  expect(platform.windows.made.at(-1)).toMatchObject({ isVisible: true, isDestroyed: false });
});

test('a page controls the window that it fills', async () => {
  // The first window made is the one that `openPage` filled, and the requests below act on it.
  const [own] = platform.windows.made;
  own!.show();
  await api.windowControls.maximize();
  expect(own!.isMaximized).toBe(true);
  await api.windowControls.maximize();
  await api.windowControls.minimize();
  expect(own).toMatchObject({ isMaximized: false, isMinimized: true });
  await api.windowControls.close();
  expect(own!.isDestroyed).toBe(true);
});

test('dialogs answer the first choice, or null', async () => {
  // One entry answers one dialog, in order. The third dialog finds none left, which gives null.
  platform.dialogs.openAnswers.push(['/a.zip', '/b.zip'], ['/folder']);
  expect(await api.dialog.openFile()).toBe('/a.zip');
  expect(await api.dialog.openDirectory({ defaultPath: '/home' })).toBe('/folder');
  expect(await api.dialog.openFile({ title: 'A pack' })).toBeNull();
  expect(platform.dialogs.opened).toMatchObject([
    { title: 'Select File', select: 'files' },
    { title: 'Select Directory', select: 'folder', defaultPath: '/home' },
    { title: 'A pack' },
  ]);
});

test('only web addresses open in the browser', async () => {
  for (const url of ['HTTPS://EXAMPLE.ORG/', 'file:///etc/passwd', 'mailto:a@example.org', '']) {
    await api.system.openExternal(url);
  }
  expect(platform.shell.openedLinks).toEqual(['HTTPS://EXAMPLE.ORG/']);
});

// One of the two features is enough. The first row shows that `disabled_software` counts as
// software too.
test.each([
  ['disabled_software', 'enabled', true],
  ['enabled', 'unavailable_software', true],
  ['enabled', 'enabled', false],
])('with %s compositing and %s WebGL, software draws: %s', async (compositing, webgl, expected) => {
  platform.system.features = { gpu_compositing: compositing, webgl };
  expect(await api.app.getGpuStatus()).toEqual({ softwareRendering: expected });
});

test('the jump list holds the first five instances that it can, and changes only when they do', async () => {
  const jumpList = new JumpListManager({ isWindows: true });
  const set = vi.spyOn(platform.shell, 'setJumpList');
  // `no good` isn't accepted as an id, which leaves six. The cut at five then drops `f`. The
  // spaces around the names must be gone from the titles.
  const items = ['a', 'no good', 'b', 'c', 'd', 'e', 'f'].map((id) => ({ id, name: ` ${id} ` }));
  await jumpList.setRecents(items);
  await jumpList.setRecents(items);
  expect(set).toHaveBeenCalledOnce();
  const { category, tasks } = platform.shell.jumpList!;
  expect(category).toBe('Recent Instances');
  expect(tasks.map(({ title, args }) => [title, ...args])).toEqual(
    ['a', 'b', 'c', 'd', 'e'].map((id) => [id, `--launch-instance=${id}`]),
  );
  // The items carry no picture, so the file is made from the program's own icon.
  expect(existsSync(tasks[0]!.iconFile!)).toBe(true);
  await jumpList.setRecents([]);
  expect(platform.shell.jumpList!.tasks).toEqual([]);
});
