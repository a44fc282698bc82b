/*
 * Runs windows, pages, the browser host and the dialogs together, with a real headless browser. A
 * small page in a temporary folder greets through the program's own transport and echoes what it
 * is sent. An `Inbox` queues these texts, so a test learns from their order what has loaded, and
 * what has not. Many tests share one `host` and one `server`, so what a test changes in the host
 * must be put back before the next one.
 */
import {
  closeSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { stripTypeScriptTypes } from 'node:module';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { until } from '../../tests/until.ts';
import { pauseThread } from '../base/clock.ts';
import { platformInfo } from '../base/platform-info.ts';
import type { BrowserConnection } from './browser/connection.ts';
import { BrowserHost, type BrowserHostOptions } from './browser/host.ts';
import type { PageReport } from './browser/page-watcher.ts';
import { Page } from './browser/page.ts';
import { DesktopDialogs } from './dialogs.ts';
import { forgetFailure } from './failure-message.ts';
import type { FileDialogRequest } from './file-dialogs.ts';
import { PageServer } from './page-server.ts';
import type { PlatformWindow } from './platform.ts';
import { DesktopScreens } from './screens.ts';
import { DesktopWindows } from './windows.ts';

const PAGE = `<!doctype html><title>Test</title><input type="file">
<script type="module" src="./page.js"></script>`;

/**
 * The greeting comes last, so whoever receives it can already send texts and use the globals. It
 * holds the route and a synchronous answer: through `createWindows`, window 1 at `#/mods` gives `1
 * hello #/modsä!`.
 */
const SCRIPT = `
import { createPageTransport, pathOfFile } from './transport.js';
const transport = createPageTransport();
transport.onText((text) => transport.post('echo ' + text));
Object.assign(globalThis, { transport, pathOfFile });
transport.post('hello ' + location.hash + transport.postSync('ä'));
`;

let folder: string;
let host: BrowserHost;
let server: PageServer;

beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'desktop-'));
  const pagesDir = path.join(folder, 'pages');
  mkdirSync(pagesDir);
  // The page gets the same transport as the program's pages. Its types are stripped, since a
  // browser runs only JavaScript.
  const transport = path.join(import.meta.dirname, '../../bridge/page-transport.ts');
  writeFileSync(path.join(pagesDir, 'main.html'), PAGE);
  writeFileSync(path.join(pagesDir, 'page.js'), SCRIPT);
  writeFileSync(
    path.join(pagesDir, 'transport.js'),
    stripTypeScriptTypes(readFileSync(transport, 'utf8')),
  );
  server = new PageServer({ pagesDir });
  host = createHost('profile');
});
afterAll(async () => {
  // The browser must end first, because its profile is in the folder that is deleted next.
  await host.close();
  rmSync(folder, { recursive: true });
});

/**
 * Each profile name has its own folder, so several hosts can run side by side. Using a name again
 * after closing its host continues with the same profile, as the test of downloads does.
 */
function createHost(profile: string, options?: Partial<BrowserHostOptions>): BrowserHost {
  return new BrowserHost({
    profileDir: path.join(folder, profile),
    isHeadless: true,
    debuggingPort: undefined,
    onStart: () => undefined,
    onEvent: () => undefined,
    ...options,
  });
}

/**
 * Opens a page without `DesktopWindows`. Its texts arrive without a window's id, and nothing here
 * reacts when the page is gone.
 */
function openPage(browser: BrowserHost, inbox: Inbox): Promise<Page> {
  return Page.open(
    browser,
    {
      address: 'https://tarnwick.localhost/main.html',
      place: { bounds: { width: 800, height: 600 }, isMaximized: false },
      colorScheme: 'light',
      backgroundColor: '#18181b',
      server,
    },
    {
      onPost: inbox.add,
      onPostSync: () => '',
      onReport: (_report: PageReport) => undefined,
      onAddress: () => undefined,
      onGone: () => undefined,
    },
  );
}

const WINDOW = {
  page: 'main.html',
  width: 800,
  height: 600,
  minWidth: 100,
  minHeight: 100,
  backgroundColor: '#18181b',
};

/**
 * Every text gets the window's id in front, and a synchronous question is answered with itself and
 * "!". The options can replace the shared host or add a taskbar.
 */
function createWindows(
  inbox: Inbox,
  options?: Partial<ConstructorParameters<typeof DesktopWindows>[0]>,
): DesktopWindows {
  const windows = new DesktopWindows({
    host,
    server,
    screens: new DesktopScreens(path.join(folder, 'screens.json')),
    systemScheme: async () => 'dark',
    onAllClosed: () => inbox.add('all closed'),
    ...options,
  });
  windows.onPost((window: PlatformWindow, text) => inbox.add(`${window.id} ${text}`));
  windows.onPostSync((_window, text) => `${text}!`);
  return windows;
}

/** Texts of pages, one after another, for whoever waits for them. */
class Inbox {
  readonly #texts: string[] = [];
  #wake: () => void = () => undefined;

  /**
   * An arrow function, so that it keeps its `this` when it is passed on as a callback.
   */
  readonly add = (text: string): void => {
    this.#texts.push(text);
    this.#wake();
  };

  /**
   * Returns the oldest text, and waits if there is none. Only one caller may wait at a time: a
   * second would overwrite `#wake`, and the first might never go on.
   */
  async next(): Promise<string> {
    while (this.#texts.length === 0) {
      await new Promise<void>((resolve) => (this.#wake = resolve));
    }
    return this.#texts.shift()!;
  }
}

test('a window keeps its route when it is hidden, and when the browser crashes', async () => {
  const inbox = new Inbox();
  const windows = createWindows(inbox);
  const window = windows.create(WINDOW);

  window.show();
  expect(await inbox.next()).toBe('1 hello ä!');
  // A long one goes another way and in pieces, but doesn't fall behind.
  const texts = ['a', `a${'ä'.repeat(9_000_000)}`, 'b', 'c'];
  // The long text has 18,000,001 bytes in UTF-8. After the single "a", each "ä" starts at an odd
  // offset, so a cut at any even offset within them would split a letter.
  for (const text of texts) window.post(text);
  // The texts themselves would take long to print.
  for (const text of texts) expect((await inbox.next()) === `1 echo ${text}`).toBe(true);

  await window.run('location.hash = "/mods"');
  window.hide();
  expect(window.isVisible).toBe(false);
  window.show();
  // A new greeting means that the page was loaded anew. The route in it must have been kept
  // outside the page.
  expect(await inbox.next()).toBe('1 hello #/modsä!');

  // Another page goes on for the hidden window, and doesn't change its route.
  window.hide();
  window.runUnseen('main.html');
  window.runUnseen('main.html');
  // The two calls give one greeting, since the next text is already the echo. It has no route,
  // because this page starts at its own address.
  expect(await inbox.next()).toBe('1 hello ä!');
  window.post('news');
  expect(await inbox.next()).toBe('1 echo news');
  expect(window.isVisible).toBe(false);
  window.show();
  expect(await inbox.next()).toBe('1 hello #/modsä!');

  host.kill();
  // Nobody calls `show` here: the window gets its page back in a new browser without being asked.
  expect(await inbox.next()).toBe('1 hello #/modsä!');

  const stop = window.on('closeRequested', (event) => event.prevent());
  window.close();
  // The prevented request leaves the window in the list. After `stop`, the same call closes it.
  expect(windows.list()).toEqual([window]);
  stop();
  window.close();
  expect(await inbox.next()).toBe('all closed');
  expect(windows.list()).toEqual([]);
}, 120_000);

test('a browser that crashes again takes the window with it, and the player hears of it', async () => {
  vi.stubEnv('TARNWICK_HEADLESS', '1');
  const tell = vi.spyOn(console, 'error').mockReturnValue();
  const inbox = new Inbox();
  createWindows(inbox).create(WINDOW).show();
  expect(await inbox.next()).toBe('1 hello ä!');
  host.kill();
  expect(await inbox.next()).toBe('1 hello ä!');
  // The first crash has no consequence but the new greeting. Only the second closes the window,
  // sets the exit code and prints one message.
  expect(process.exitCode).toBeUndefined();
  host.kill();
  expect(await inbox.next()).toBe('all closed');
  expect(process.exitCode).toBe(1);
  expect(tell).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('crashed again'));
  forgetFailure();
  tell.mockRestore();
  vi.unstubAllEnvs();
}, 60_000);

test('a picture that is too large is missing; a browser that hangs up is replaced', async () => {
  const inbox = new Inbox();
  const size = 120_000_000;
  server.handleScheme('quenfall-icon', async () => ({ status: 200, body: new Uint8Array(size) }));
  const windows = createWindows(inbox);
  const window = windows.create(WINDOW);
  window.show();
  expect(await inbox.next()).toBe('1 hello ä!');
  await window.run(
    "fetch('/@scheme/quenfall-icon/a').then(({ status }) => transport.post(`${status}`))",
  );
  expect(await inbox.next()).toBe('1 413');

  // Only the length of these spaces matters. The connection breaks, so the waiting call must fail
  // instead of hanging, and the window then loads again in another browser.
  await expect(window.run(' '.repeat(size))).rejects.toThrow('browser');
  expect(await inbox.next()).toBe('1 hello ä!');
  window.destroy();
  expect(await inbox.next()).toBe('all closed');
}, 60_000);

test('where the system hides windows, their pages go on, also after a click on the close button', async () => {
  const inbox = new Inbox();
  // Acts as the system's list of windows. Handle 1 is a foreign window, and handle 2 has the title
  // that the page reported last. A click or a call that reaches the right window thus leaves a
  // text with a 2 in the inbox.
  const taskbar = {
    identify: async () => undefined,
    showProgress: () => undefined,
    windows: async () => [1n, 2n],
    // The second window has the title of the page, by which it is found.
    titleOf: async (handle: bigint) => (handle === 2n ? titles.at(-1)! : 'Other'),
    hide: async (handle: bigint) => inbox.add(`hidden ${handle}`),
    show: async (handle: bigint, { focus }: { focus: boolean }) => {
      inbox.add(`shown ${handle} ${focus}`);
      return handle === 2n;
    },
  };
  const titles: string[] = [];
  const opened = vi.spyOn(host, 'open');
  const windows = createWindows(inbox, { taskbar });
  // This takes the place of the handler from `createWindows`, so the greetings below lack the
  // "ä!". The first text recorded is the greeting's "ä"; the later ones are titles.
  windows.onPostSync((_window, text) => {
    titles.push(text);
    return '';
  });
  const window = windows.create(WINDOW);
  window.show();
  expect(await inbox.next()).toBe('1 hello ');
  window.on('closeRequested', (event) => {
    event.prevent();
    window.hide();
  });
  // The page reports each change of its title synchronously, so `titles` has the new one before
  // the page goes on.
  await window.run(`new MutationObserver(() => transport.postSync(document.title))
    .observe(document.querySelector('title'), { childList: true })`);

  // The timer lets `run` get its answer before the page closes itself. The listener above turns
  // this into hiding.
  await window.run('setTimeout(close)');
  expect(await inbox.next()).toBe('hidden 2');
  expect([window.isVisible, window.isAwake]).toEqual([false, true]);
  window.post('news');
  // The echo comes without a new greeting: the hidden page is still the same one. That also holds
  // after `show`, which only brings back the system's window.
  expect(await inbox.next()).toBe('1 echo news');
  window.show();
  expect(await inbox.next()).toBe('shown 2 true');

  // The browser reports this of a page that got no more memory.
  const endPage = () =>
    opened.mock.lastCall![0].onEvent('Inspector.detached', { reason: 'Render process gone.' });
  endPage();
  expect(window.isAwake).toBe(true);
  window.hide();
  expect(await inbox.next()).toBe('hidden 2');
  // `lastCall` belongs to the page opened last. Without its page, a visible window still counts as
  // awake, but a hidden one sleeps, and loads its page again when it is shown.
  endPage();
  expect(window.isAwake).toBe(false);
  window.show();
  expect(await inbox.next()).toBe('1 hello ');

  // While the system shuts down, no other browser takes the place of one that has ended.
  host.mayStart = false;
  host.kill();
  expect(await inbox.next()).toBe('all closed');
  // The later tests open their pages with this same host.
  host.mayStart = true;
  opened.mockRestore();
}, 60_000);

test('a window that can’t be opened, and was hidden meanwhile, doesn’t end the program', async () => {
  const inbox = new Inbox();
  const failing = createHost('failing');
  failing.mayStart = false;
  const windows = createWindows(inbox, { host: failing });
  const window = windows.create(WINDOW);
  window.show();
  window.hide();
  // This attempt begins after the window's own, so waiting for its refusal leaves that one time to
  // fail. The failure finds the window hidden, and the window stays in the list.
  await expect(openPage(failing, inbox)).rejects.toThrow('ending');
  expect(windows.list()).toEqual([window]);
  window.show();
  // Now the window is visible when opening fails, so it is closed.
  expect(await inbox.next()).toBe('all closed');
});

test('a window that was closed while the program was busy is gone', async () => {
  const inbox = new Inbox();
  let connection: BrowserConnection;
  const busy = createHost('busy', {
    onStart: (started) => (connection = started),
    onEvent: (method, { targetInfo }) => {
      // The first window must open undisturbed, so only targets that appear once there are two
      // windows are closed.
      if (method !== 'Target.targetCreated' || windows.list().length < 2) return;
      void connection.send('Target.closeTarget', { targetId: targetInfo.targetId });
      // The blocked thread can't handle any message, so the end of the target can already be
      // waiting when the program goes on to set up its page.
      pauseThread(500);
    },
  });
  const windows = createWindows(inbox, { host: busy });
  const first = windows.create(WINDOW);
  first.show();
  expect(await inbox.next()).toBe('1 hello ä!');

  const second = windows.create(WINDOW);
  second.on('closed', () => inbox.add('closed'));
  second.show();
  expect(await inbox.next()).toBe('closed');
  expect(windows.list()).toEqual([first]);
  await busy.close();
}, 60_000);

test.runIf(platformInfo.isLinux)(
  'another browser draws the windows if one is broken',
  async () => {
    const broken = path.join(folder, 'chromium');
    const errors = [
      'ui/drm_render_node_path_finder.cc:40] drmGetDevices2() has not found any devices',
      'dbus/bus.cc:405] Failed to connect to the bus: No such file or directory',
      'ui/ozone/platform/x11/ozone_platform_x11.cc:257] Missing X server',
      'content/zygote/zygote_linux.cc:662] write: Broken pipe (32)',
    ];
    const lines = errors.map((error) => `echo "[7:7:1231/220439.7:ERROR:${error}" >&2\n`);
    writeFileSync(broken, `#!/bin/sh\n${lines.join('')}exit 1\n`, { mode: 0o755 });
    // The folder comes first on the PATH, so its `chromium` is found before a real one. The real
    // ones stay reachable behind it and can take over.
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
    const other = createHost('other');
    expect(other.file).toBe(broken);
    const inbox = new Inbox();
    await openPage(other, inbox);
    expect(await inbox.next()).toBe('hello ');
    expect(other.file).not.toBe(broken);
    await other.close();

    // With nothing else on the PATH, no other browser can take over, and the failure reaches the
    // caller.
    vi.stubEnv('PATH', folder);
    const failure = `${broken} could not be started`;
    // The reason must end with the third of the four lines. The one about the broken pipe comes
    // later, but isn't what the player is told.
    await expect(openPage(createHost('none'), inbox)).rejects.toThrow(
      /started: .*Missing X server$/,
    );
    // The folder for its profile can't be made.
    await expect(openPage(createHost('chromium/profile'), inbox)).rejects.toThrow(failure);
    // The system refuses to start a program that somebody is writing.
    const writing = openSync(broken, 'r+');
    await expect(openPage(createHost('refused'), inbox)).rejects.toThrow(failure);
    closeSync(writing);
    vi.unstubAllEnvs();
  },
  60_000,
);

test.runIf(platformInfo.isLinux)(
  'another browser takes the place of one that crashes as soon as it has shown a window',
  async () => {
    const folderOfOther = path.join(folder, 'bin');
    const crashing = path.join(folderOfOther, 'chromium');
    mkdirSync(folderOfOther);
    // A working browser under another name. `exec` keeps the script's process, so `processId` is
    // that of the browser, and the signal below reaches it.
    writeFileSync(crashing, `#!/bin/sh\nexec ${host.file} "$@"\n`, { mode: 0o755 });
    vi.stubEnv('PATH', `${folderOfOther}:${process.env.PATH}`);
    const early = createHost('early-end');
    const inbox = new Inbox();
    await openPage(early, inbox);
    await inbox.next();
    // A browser that ends because it was asked to has no fault.
    process.kill(early.processId!, 'SIGTERM');
    await until(() => expect(early.isRunning).toBe(false));
    expect(early.file).toBe(crashing);
    await openPage(early, inbox);
    await inbox.next();
    early.kill();
    // The file was still the same after SIGTERM. Only the end by `kill`, soon after a page had
    // greeted, makes the host choose another browser, and it may notice that end a little later.
    await until(() => expect(early.file).not.toBe(crashing));
    vi.unstubAllEnvs();
  },
  60_000,
);

test('the browser hears no keys that would open its own windows', async () => {
  const inbox = new Inbox();
  const page = await openPage(host, inbox);
  await inbox.next();
  // The timer runs after all listeners for the key, so the answer is right even if the one that
  // prevents the default comes after this one.
  const expression = `addEventListener('keydown', (event) =>
    setTimeout(() => transport.post(event.defaultPrevented ? 'kept' : 'heard')))`;
  await page.send('Runtime.evaluate', { expression });
  // Modifiers are bits that add up: AltGr arrives as Ctrl and Alt together, 1 | 2 = 3, and must
  // not be taken for Ctrl alone.
  const [alt, ctrl] = [1, 2];
  // With Ctrl, it is enough that either the letter or the place of the key matches: "t" at KeyK is
  // kept, and so is the Cyrillic letter at KeyT. Pasting must get through, even from a program
  // that names neither.
  const presses: [name: string, key: string, code: string, modifiers: number, answer: string][] = [
    ['Ctrl+T', 't', 'KeyT', ctrl, 'kept'],
    ['Ctrl+T with Dvorak', 't', 'KeyK', ctrl, 'kept'],
    ['Ctrl+T on a Russian keyboard', 'е', 'KeyT', ctrl, 'kept'],
    ['Ctrl+V on a Russian keyboard', 'м', 'KeyV', ctrl, 'heard'],
    ['Ctrl+V of a password manager', '', '', ctrl, 'heard'],
    ['a Polish letter with AltGr', 'ł', 'KeyL', alt | ctrl, 'heard'],
    ['a letter alone', 'е', 'KeyT', 0, 'heard'],
  ];
  for (const [name, key, code, modifiers, answer] of presses) {
    await page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, code, modifiers });
    expect([name, await inbox.next()]).toEqual([name, answer]);
  }
  page.close();
}, 60_000);

test('a window that opens minimised is ready without being seen', async () => {
  const window = createWindows(new Inbox()).create(WINDOW);
  // The listener is added before `show`, so the event can't be missed. `minimize` follows at once,
  // before the page can have loaded.
  const isReady = new Promise<void>((resolve) => window.on('ready', resolve));
  window.show();
  window.minimize();
  await isReady;
  window.destroy();
});

test('on Wayland a minimised window comes back by opening anew, with its route', async () => {
  const inbox = new Inbox();
  const window = createWindows(inbox, { isWayland: true }).create(WINDOW);
  window.show();
  expect(await inbox.next()).toBe('1 hello ä!');
  await window.run('location.hash = "/mods"');
  window.minimize();
  window.restore();
  window.focus();
  // Restoring and focusing together open one page: after this greeting, the next text is already
  // that of the closing.
  expect(await inbox.next()).toBe('1 hello #/modsä!');
  expect([window.isVisible, window.isMinimized]).toEqual([true, false]);
  window.destroy();
  expect(await inbox.next()).toBe('all closed');
}, 60_000);

test('the first window shows nothing but its page, however late that comes', async () => {
  const early = createHost('early');
  await early.startEarly();
  // This is time enough for the browser to replace an address that it can't reach with a page of
  // its own.
  await sleep(3000);
  const inbox = new Inbox();
  const page = await openPage(early, inbox);
  expect(await inbox.next()).toBe('hello ');
  const { entries } = await page.send<{ entries: { url: string }[] }>('Page.getNavigationHistory');
  // The address at which the first window waited must leave no entry, or the page could go back to
  // it.
  expect(entries.map(({ url }) => url)).toEqual(['https://tarnwick.localhost/main.html']);
  await early.close();
}, 60_000);

test('a window shows and hears only the program’s own page, which learns the path of a chosen file', async () => {
  const inbox = new Inbox();
  const page = await openPage(host, inbox);
  // The browser counts each script as an act of the user, so its blocker for pop-ups can't be the
  // reason that `window.open` fails below.
  const run = (expression: string, options = {}): Promise<unknown> =>
    page.send('Runtime.evaluate', { expression, userGesture: true, ...options });
  expect(await inbox.next()).toBe('hello ');

  for (const elsewhere of ['https://example.com/', '/page.js', '/@scheme/quenfall-icon/icons/a']) {
    await run(`location.href = ${JSON.stringify(elsewhere)}`);
  }
  // `window.open` gives null, which `join` writes as nothing, so the text is ",/main.html". That
  // no greeting came before it shows that none of the three addresses replaced the page.
  await run('transport.post([window.open("/main.html"), location.pathname].join())');
  expect(await inbox.next()).toBe(',/main.html');

  // Neither needs a request that could be refused.
  for (const empty of ['"about:blank"', 'URL.createObjectURL(new Blob())']) {
    // These do replace the page, so the program must load its own again, and that greets anew.
    await run(`location.href = ${empty}`);
    expect(await inbox.next()).toBe('hello ');
  }

  const { frameTree } = await page.send<{ frameTree: { frame: { id: string } } }>(
    'Page.getFrameTree',
  );
  const { executionContextId } = await page.send<{ executionContextId: number }>(
    'Page.createIsolatedWorld',
    { frameId: frameTree.frame.id, worldName: 'foreign' },
  );
  // A call from a foreign world must not arrive. Nothing checks this at once, but the next text in
  // the inbox has to be the path of the file.
  await run('tarnwickPost("foreign")', { contextId: executionContextId });

  const { root } = await page.send<{ root: { nodeId: number } }>('DOM.getDocument');
  const { nodeId } = await page.send<{ nodeId: number }>('DOM.querySelector', {
    nodeId: root.nodeId,
    selector: 'input',
  });
  const file = path.join(folder, 'pages', 'main.html');
  await page.send('DOM.setFileInputFiles', { nodeId, files: [file] });
  await run('pathOfFile(document.querySelector("input").files[0]).then(transport.post)');
  expect(await inbox.next()).toBe(file);
  // A file that a script has made is on no disk, so its path is empty. The quotes make that
  // visible.
  await run('pathOfFile(new File([], "made")).then((path) => transport.post(`made "${path}"`))');
  expect(await inbox.next()).toBe('made ""');
}, 60_000);

test.runIf(platformInfo.isLinux)('on Windows, the browser forgets its downloads', async () => {
  const inbox = new Inbox();
  const saving = createHost('saving', {
    onStart: (connection) => {
      const behavior = { behavior: 'allowAndName', downloadPath: folder, eventsEnabled: true };
      void connection.send('Browser.setDownloadBehavior', behavior);
    },
    onEvent: (_method, { state }) => state === 'completed' && inbox.add('saved'),
  });
  // Reads the browser's own database in the profile. Both calls come after the browser has closed,
  // since it locks the file while it runs.
  const downloads = () => {
    const history = new DatabaseSync(path.join(folder, 'saving', 'Default', 'History'));
    return history.prepare('SELECT guid FROM downloads').all();
  };
  const page = await openPage(saving, inbox);
  expect(await inbox.next()).toBe('hello ');
  const expression = `document.body.innerHTML = '<a href="data:,log" download>';
    document.querySelector('a').click()`;
  await page.send('Runtime.evaluate', { expression });
  expect(await inbox.next()).toBe('saved');
  await saving.close();
  // The entry outlasts the first browser, so its absence at the end is the work of the second
  // start.
  expect(downloads()).toHaveLength(1);

  const next = createHost('saving');
  // All code in this process shares this object, so `finally` must set it back even if the start
  // fails.
  Object.assign(platformInfo, { isWindows: true });
  try {
    await next.startEarly();
    expect(next.isRunning).toBe(true);
    // The answer shows that the browser is at work before it is asked to close.
    await next.ask('Browser.getVersion');
  } finally {
    Object.assign(platformInfo, { isWindows: false });
  }
  await next.close();
  expect(downloads()).toEqual([]);
});

test('without a file dialog, a file is saved under the proposed name and replaces no other', async () => {
  const dialogs = new DesktopDialogs({
    isHeadless: false,
    // The failure comes while a dialog is being looked for, before any could be shown.
    showFileDialog: () => Promise.reject(new Error('No dialogs here')),
    host,
    server,
  });
  const save = () =>
    dialogs.save({ title: 'Save File', defaultPath: path.join(folder, 'log.txt') });
  expect(await save()).toBe(path.join(folder, 'log.txt'));
  writeFileSync(path.join(folder, 'log.txt'), '');
  // Nobody could be asked about replacing the file that now exists, so the new one gets a number.
  expect(await save()).toBe(path.join(folder, 'log (2).txt'));
  expect(await dialogs.open({ title: 'Open', select: 'files' })).toEqual([]);
});

test.each([
  ['castle.png', [{ name: '*.png', extensions: ['png'] }]],
  ['castle', []],
])('the dialog that saves "%s" names the types %j', async (defaultPath, filters) => {
  const asked: FileDialogRequest[] = [];
  // The outer function finds the dialog, and the inner one shows it. The empty list is the answer
  // of a player who cancels.
  const showFileDialog = async () => async (request: FileDialogRequest) => {
    asked.push(request);
    return [];
  };
  const dialogs = new DesktopDialogs({ isHeadless: false, showFileDialog, host, server });
  await dialogs.save({ title: 'Save File', defaultPath });
  expect(asked).toMatchObject([{ name: defaultPath, filters }]);
});

test('a double click opens one dialog for files', async () => {
  const showFileDialog = async () => async () => ['/a.zip'];
  const dialogs = new DesktopDialogs({ isHeadless: false, showFileDialog, host, server });
  const open = () => dialogs.open({ title: 'Open', select: 'files' });
  // Both calls start before either has its answer. The second gets an empty list, as if cancelled,
  // and not the files of the first.
  expect(await Promise.all([open(), open()])).toEqual([['/a.zip'], []]);
});
