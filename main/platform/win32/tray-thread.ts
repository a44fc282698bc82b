import { readFileSync } from 'node:fs';
import {
  parentPort,
  receiveMessageOnPort,
  workerData,
  type MessagePort,
} from 'node:worker_threads';
import { pauseThread } from '../../base/clock.ts';
import type { Pointer } from './com.ts';
import { letOthersComeToFront } from './foreground.ts';
import * as windows from './notify-icon.ts';
import { ICON_PARTS } from './notify-icon.ts';
import { openSharpWindows } from './sharp-windows.ts';

// The icon beside the clock, with its menu and notices, in a thread of its own: it sleeps until
// Windows or the program has a message for it.

export interface TrayThreadOptions {
  iconFile: string;
  tooltip: string;
  /** Undefined is a separator. */
  labels: (string | undefined)[];
}

export type TrayEvent =
  | { type: 'ready'; isShown: boolean; window: bigint }
  | { type: 'click' }
  | { type: 'notice' }
  | { type: 'menu'; index: number }
  | { type: 'session'; state: SessionState };

/** At a shutdown or logout, Windows first asks, then tells whether the session stays or ends. */
export type SessionState = 'asked' | 'stays' | 'ends';

export interface TrayNotice {
  title: string;
  body: string;
  silent: boolean;
}

const FROM_ICON = 0x8001;
/** The Windows message that wakes this thread when it has a new notification to show. */
export const WAKE = 0x8002;

const SESSION_ASKED = 0x11;
const SESSION_DECIDED = 0x16;
/** The program hears of a shutdown first. Else the browser's end would look like a crash. */
const FIRST_TO_END = 0x3ff;
/** How long the program may take to end at a shutdown: after 5 s, Windows ends it. */
const END_PATIENCE_MS = 4_500;

const LEFT_CLICK = 0x202;
const RIGHT_CLICK = 0x205;
const NOTICE_CLICK = 0x405;

const WITHOUT_SOUND = 0x10;
const ANSWER_ITEM = 0x100;
const SEPARATOR = 0x800;
const PROCEDURE = -4;
const ICON_VERSION = 0x30000;
const ICON_SIZE = 32;
/** In bytes: a message of Windows takes up to 48. */
const MESSAGE_SIZE = 64;

if (parentPort) run(parentPort, workerData as TrayThreadOptions);

function run(port: MessagePort, { iconFile, tooltip, labels }: TrayThreadOptions): void {
  const tell = (event: TrayEvent): void => port.postMessage(event);
  const bytes = readFileSync(iconFile);
  const size = [ICON_SIZE, ICON_SIZE] as const;
  const picture = windows.createIcon(
    bytes,
    bytes.length,
    true,
    ICON_VERSION,
    ...size,
    0,
  ) as Pointer;
  openSharpWindows();
  // A window of any known class will do: only its procedure counts.
  const place = [0, 0, 0, 0] as const;
  const window = windows.createWindow(
    0,
    'STATIC',
    '',
    0,
    ...place,
    null,
    null,
    null,
    null,
  ) as Pointer;
  const parts = ICON_PARTS.message | ICON_PARTS.picture | ICON_PARTS.tip;
  const icon = { window, parts, message: FROM_ICON, picture, tip: tooltip };
  const taskbarCreated = windows.namedMessage('TaskbarCreated') as number;

  const hearIcon = (event: number): void => {
    if (event === LEFT_CLICK || event === RIGHT_CLICK || event === NOTICE_CLICK) {
      letOthersComeToFront();
    }
    if (event === LEFT_CLICK) tell({ type: 'click' });
    if (event === NOTICE_CLICK) tell({ type: 'notice' });
    if (event === RIGHT_CLICK) {
      const index = askMenu(window, labels);
      if (index >= 0) tell({ type: 'menu', index });
    }
  };
  const showNotices = (): void => {
    for (;;) {
      const received = receiveMessageOnPort(port) as { message: TrayNotice } | undefined;
      if (!received) return;
      const { title, body, silent } = received.message;
      windows.notifyIcon('change', {
        ...icon,
        parts: parts | ICON_PARTS.notice,
        title,
        // An empty text would take the notice away.
        text: body || ' ',
        kind: silent ? WITHOUT_SOUND : 0,
      });
    }
  };
  const agreeToEnd = (): number => {
    tell({ type: 'session', state: 'asked' });
    return 1;
  };
  const followDecision = (state: SessionState): void => {
    tell({ type: 'session', state });
    // Once this has returned, Windows ends the program, even while it is still saving.
    if (state === 'ends') pauseThread(END_PATIENCE_MS);
  };
  const procedure = windows.registerProcedure((target, message, w, l) => {
    if (message === FROM_ICON) hearIcon(Number(l) & 0xffff);
    else if (message === WAKE) showNotices();
    // The taskbar has started anew, without the icon.
    else if (message === taskbarCreated) windows.notifyIcon('add', icon);
    else if (message === SESSION_ASKED) return agreeToEnd();
    else if (message === SESSION_DECIDED) followDecision(Number(w) === 0 ? 'stays' : 'ends');
    else return windows.defaultProcedure(target, message, w, l) as number;
    return 0;
  });
  windows.setWindowLong(window, PROCEDURE, procedure);
  windows.setShutdownLevel(FIRST_TO_END, 0);
  tell({ type: 'ready', isShown: windows.notifyIcon('add', icon), window });

  const message = Buffer.alloc(MESSAGE_SIZE);
  while ((windows.getMessage(message, null, 0, 0) as number) > 0) windows.dispatchMessage(message);
}

/** Shows the menu, and returns the index of the chosen label, or -1 if none was chosen. */
function askMenu(window: Pointer, labels: (string | undefined)[]): number {
  const menu = windows.createMenu() as Pointer;
  for (const [index, label] of labels.entries()) {
    windows.appendMenu(menu, label === undefined ? SEPARATOR : 0, index + 1, label ?? '');
  }
  const point = [0, 0];
  windows.getCursor(point);
  // The menu's window must be in front: else a click beside the menu would not close it.
  windows.setForeground(window);
  const chosen = windows.trackMenu(menu, ANSWER_ITEM, ...point, 0, window, null) as number;
  windows.destroyMenu(menu);
  return chosen - 1;
}
