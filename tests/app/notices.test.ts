/*
 * Runs the launcher with a message bus and a screen of its own, while two bus connections play the
 * notification service and the tray. Notices gather in one array that is never emptied, so each
 * later crash waits for a higher count. The tests build on one another: the first creates the
 * instance `game`, the third leaves a console open that the fourth closes, and the last stops the
 * bus and with it the program.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { DBus } from '../../main/platform/linux/dbus.ts';
import { Variant } from '../../main/platform/linux/dbus-wire.ts';
import { hasMessageBus, MessageBus } from '../message-bus.ts';
import { startServices, type Services } from '../services/all.ts';
import { OnlyBrowser } from './only-browser.ts';
import { Program, waitFor } from './program.ts';
import { hasScreen, Screen } from './screen.ts';

const NOTICES = '/org/freedesktop/Notifications';

describe.skipIf(!hasMessageBus || !hasScreen)('on a desktop with a tray', () => {
  let services: Services;
  let bus: MessageBus;
  let desktop: DBus;
  let program: Program;
  let screen: Screen;
  let browser: OnlyBrowser;
  let clickTray: () => Promise<unknown>;
  const notices: string[] = [];

  beforeAll(async () => {
    services = await startServices();
    bus = await MessageBus.start();
    desktop = await bus.connect('org.freedesktop.Notifications');
    desktop.serve(NOTICES, ({ member, args }) => {
      if (member === 'GetCapabilities') return ['as', [[]]];
      // `push` returns the new length, so the first notice gets the id 1 and the second 2.
      // `clickNotice` relies on this. The fourth argument of a notification is its summary.
      return ['u', [notices.push(String(args[3]))]];
    });
    const panel = await bus.connect();
    panel.serve('/StatusNotifierWatcher', ({ member, args }) => {
      if (member === 'Get') return ['v', [new Variant('b', true)]];
      // Whatever isn't a property read is taken for the registration of a tray item, and its first
      // argument becomes the address for clicks. Until the launcher has registered, `clickTray`
      // has no value.
      const item = {
        destination: String(args[0]),
        path: '/StatusNotifierItem',
        interface: 'org.kde.StatusNotifierItem',
      };
      clickTray = () => panel.call({ ...item, member: 'Activate', signature: 'ii', args: [0, 0] });
      return undefined;
    });
    // The name is requested once the object can answer, and before the program starts, so that the
    // launcher finds a working tray.
    await panel.callBus('RequestName', 'su', ['org.kde.StatusNotifierWatcher', 0]);
    screen = await Screen.start();
    browser = new OnlyBrowser();
    browser.install();
    // The browser's environment comes last so that its `PATH` wins, which leaves the launcher just
    // the browser that the tests install.
    const env = { ...bus.env, ...screen.env, ...browser.env };
    program = await Program.start(services, { env });
  });
  afterAll(async () => {
    await program.remove();
    await services.stop();
    bus.stop();
    screen.stop();
    browser.remove();
  });

  async function crashGame(): Promise<void> {
    const { pid } = await program.runningGame('game');
    process.kill(pid, 'SIGKILL');
  }

  /** Waits for the end of the browser, too: it must not run on without a window. */
  async function hideLauncher(): Promise<void> {
    const page = await program.window();
    // Set before the window closes, because the browser may be gone by the time the evaluation
    // returns.
    const browserEnds = new Promise((resolve) => page.browser().once('disconnected', resolve));
    // `void` turns the promise into undefined, so the evaluation doesn't wait for an answer from a
    // window that is closing.
    await page.evaluate('void window.api.windowControls.close()');
    await browserEnds;
  }

  // Clicks the latest notice, whose id equals the number of notices so far, and returns the main
  // window that this brings back.
  async function clickNotice(): Promise<Page> {
    desktop.emitSignal(
      { path: NOTICES, interface: 'org.freedesktop.Notifications', member: 'ActionInvoked' },
      'us',
      [notices.length, 'default'],
    );
    return program.window();
  }

  test('a player hears of a crash while the launcher is hidden, once', async () => {
    await program.api(async (api) => {
      await api.auth.initialize();
      await api.auth.loginOffline('Tester');
      // A notice about the finished download would land in `notices` too and spoil the exact lists
      // below.
      await api.settings.set({ minimizeOnLaunch: false, notifyDownloadComplete: false });
      await api.instances.initialize();
      const ended = new Promise((resolve) => api.installation.onComplete(resolve));
      const { versions } = await api.versions.getVanilla();
      await api.instances.create({ name: 'Game', versionEntry: versions[0]! });
      await ended;
      await api.game.launch('game');
    });
    const page = await program.window();
    // Marks the place where the player was. The window that opens after the click must show it
    // again.
    await page.evaluate('location.hash = "kept"');
    await hideLauncher();
    await crashGame();
    await waitFor('the notice', async () => notices.length > 0 || undefined);
    expect(notices).toEqual(['Game crashed']);

    const shown = await clickNotice();
    expect(shown.url()).toContain('#kept');
    await shown.waitForSelector('[role="dialog"] ::-p-text(Game)');
    // A repeated notice would come a little later, so the count is checked again after a pause.
    await sleep(1000);
    expect(notices).toHaveLength(1);
  });

  test('a launch that fails after the player has closed the launcher brings it back to say why', async () => {
    await program.api((api) => api.instances.update('game', { javaPath: '/lost/java' }));
    const page = await program.window();
    const closed = new Promise((resolve) => page.once('close', resolve));
    // Both requests go out in one evaluation that waits for neither, since the page won't be there
    // to receive the launch's failure.
    await page.evaluate('void api.game.launch("game"), void api.windowControls.close()');
    await closed;
    const shown = await program.window();
    await shown.waitForSelector('[role="dialog"] ::-p-text(Custom Java executable not found)');
    // Takes the broken path back, because the next tests launch the same instance.
    await program.api((api) => api.instances.update('game', { javaPath: undefined }));
  });

  test('while the launcher is hidden, an open console tells the player of a crash', async () => {
    const page = await program.window();
    await program.api(async (api) => {
      await api.game.launch('game');
      await api.windowControls.openConsole('game');
    });
    const console = await program.window('console.html');
    // Counts the lock requests that still wait. The test expects one while the main window is open
    // and none once it has closed, and crashes the game only then.
    const waiting = (count: number): string =>
      `navigator.locks.query().then(({ pending }) => pending.length === ${count})`;
    await console.waitForFunction(waiting(1));
    await page.evaluate('void window.api.windowControls.close()');
    await console.waitForFunction(waiting(0));
    await crashGame();
    await waitFor('the notice', async () => notices.length > 1 || undefined);

    const shown = await clickNotice();
    await shown.waitForSelector('[role="dialog"] ::-p-text(Game)');
    await sleep(1000);
    expect(notices).toEqual(['Game crashed', 'Game crashed']);
  });

  test('a launcher whose browser failed for a while stays in the tray after the game', async () => {
    const console = await program.window('console.html');
    // With the console still open, the browser would not end and `hideLauncher` would wait in
    // vain.
    await console.evaluate('void window.api.windowControls.close()');
    await program.api((api) => api.game.launch('game'));
    await hideLauncher();
    // Replaces the browser with a script that fails at once, so the click on the tray can't open a
    // window until the working one is back.
    browser.install('exit 1');
    await clickTray();
    await waitFor('the message', async () => program.output.includes('be started') || undefined);
    browser.install();
    await clickTray();
    await hideLauncher();
    await crashGame();
    await waitFor('the notice', async () => notices.length > 2 || undefined);
    await sleep(2000);
    // An exit code of null means that the process still runs, two seconds after the notice.
    expect(program.process.exitCode).toBeNull();
    // Opens the window again, which the next test needs in order to hide it.
    await clickTray();
  });

  test('a launcher in the tray ends with the session of its player', async () => {
    await hideLauncher();
    expect(program.process.exitCode).toBeNull();
    bus.stop();
    expect(await program.ended).toBe(0);
  });
});
