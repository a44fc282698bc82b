import { spawn, type ChildProcess } from 'node:child_process';
import path from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { platformInfo } from '../../base/platform-info.ts';
import { withUtf8 } from '../../base/utf8-locale.ts';
import { ENTRY_NAME } from '../linux/desktop-entry.ts';
import { BrowserConnection, type BrowserEvent } from './connection.ts';
import { languagesOf } from './languages.ts';

export interface BrowserOptions {
  file: string;
  profileDir: string;
  isHeadless: boolean;
  hasHardwareAcceleration: boolean;
  /** Also opens the debugging protocol on this port of the loopback address. */
  debuggingPort: number | undefined;
  /** The address that the first window shows. Without it, the browser starts with no window. */
  address: string | undefined;
  onEvent: (event: BrowserEvent) => void;
}

export interface BrowserEnd {
  /** The browser ended with an exit code other than 0, was killed, or could not be started. */
  hasCrashed: boolean;
  /** The last lines that the browser printed. */
  output: string;
}

const KEPT_OUTPUT = 2000;

export class BrowserProcess {
  readonly connection: BrowserConnection;
  readonly ended: Promise<BrowserEnd>;
  readonly #child: ChildProcess;

  constructor(options: BrowserOptions) {
    const child = spawn(options.file, argumentsOf(options), {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      env: environmentOf(process.env, options.profileDir),
      // Ctrl+C in a terminal is for the program, which then ends the browser in its own time.
      detached: !platformInfo.isWindows,
    });
    this.#child = child;
    this.connection = new BrowserConnection(
      child.stdio[3] as Writable,
      child.stdio[4] as Readable,
      options.onEvent,
    );
    let output = '';
    child.stderr!.setEncoding('utf8').on('data', (text: string) => {
      output = (output + text).slice(-KEPT_OUTPUT);
    });
    this.ended = new Promise((resolve) => {
      const end = (hasCrashed: boolean): void => {
        this.connection.close();
        resolve({ hasCrashed, output: output.trim() });
      };
      // On Windows, the browser's exit may be reported before its last messages. `end` is called a
      // little later, since these messages may say that the user has closed the window.
      child.on('exit', (code) => setImmediate(end, code !== 0));
      child.on('error', (error) => {
        output = error.message;
        end(true);
      });
    });
  }

  get id(): number | undefined {
    return this.#child.pid;
  }

  kill(): void {
    this.#child.kill('SIGKILL');
  }
}

/** A port of this machine that nothing listens on. */
const NOBODY = 'http://127.0.0.1:9/';

const DISABLED_FEATURES = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'AutofillServerCommunication',
  'NetworkTimeServiceQuerying',
  // In schools and firms, Edge may ask for a sign-in before it opens a window.
  'msForceBrowserSignIn',
  // On a Mac, each start could leave a copy of Chrome (1 GB) on the disk.
  'MacAppCodeSignClone',
  // At each start, these two would connect to Google and to the browser's search engine.
  'AimEnabled',
  'PreconnectToSearch',
];

const ARGUMENTS = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--no-service-autorun',
  '--noerrdialogs',
  '--hide-crash-restore-bubble',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-client-side-phishing-detection',
  '--disable-component-update',
  '--disable-domain-reliability',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  `--disable-features=${DISABLED_FEATURES.join()}`,
  // In spite of the above, the browser would call its maker at each start, for accounts, for updates of
  // components and for push messages. With these addresses it finds nobody.
  `--gaia-url=${NOBODY}`,
  `--component-updater=url-source=${NOBODY}`,
  `--gcm-checkin-url=${NOBODY}`,
  // Without this, each window would show a bar that warns of the addresses above.
  '--test-type',
  // Without these the browser would ask for the system's keyring, though no page stores a password.
  '--password-store=basic',
  '--use-mock-keychain',
  // Skins are drawn in three dimensions, on machines without a graphics card too.
  '--enable-unsafe-swiftshader',
  `--class=${ENTRY_NAME}`,
  // On Windows, Edge and a browser with an administrator's rights would start themselves anew, and
  // the new process would not have the pipes.
  '--edge-skip-compat-layer-relaunch',
  '--do-not-de-elevate',
];

function argumentsOf(options: BrowserOptions): string[] {
  const args = [...ARGUMENTS, `--user-data-dir=${options.profileDir}`];
  if (options.isHeadless) args.push('--headless=new', '--screen-info={1920x1080}');
  // Without this, some browsers look only for an X11 display.
  if (platformInfo.isLinux && !options.isHeadless && !process.env.DISPLAY) {
    args.push('--ozone-platform=wayland');
  }
  if (!options.hasHardwareAcceleration) args.push('--disable-gpu');
  const languages = platformInfo.isLinux ? languagesOf(process.env) : [];
  // Without this, some systems' browsers tell pages that the user speaks English.
  if (languages.length > 0) args.push(`--accept-lang=${languages.join()}`);
  if (options.debuggingPort !== undefined) {
    args.push(`--remote-debugging-port=${options.debuggingPort}`);
  }
  // The sandbox can't work for root.
  if (process.getuid?.() === 0) args.push('--no-sandbox');
  args.push(options.address ? `--app=${options.address}` : '--no-startup-window');
  return args;
}

function environmentOf(env: NodeJS.ProcessEnv, profileDir: string): NodeJS.ProcessEnv {
  if (!platformInfo.isLinux) return env;
  return {
    // Until the page has painted, a window shows the desktop theme's background.
    GTK_THEME: 'Adwaita:dark',
    ...withUtf8(env),
    // Without this, the folder for crash reports would lie outside the profile.
    BREAKPAD_DUMP_LOCATION: path.join(profileDir, 'crashes'),
  };
}
