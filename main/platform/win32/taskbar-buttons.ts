import { createLogger } from '../../base/log.ts';
import type { JumpListTask } from '../platform.ts';
import type * as taskbar from './taskbar.ts';
import type { ProgramIdentity } from './taskbar.ts';
import type * as visibility from './window-visibility.ts';

const log = createLogger('Windows/Taskbar');

/** The taskbar buttons of the windows that the browser has opened for the program. */
export class TaskbarButtons {
  readonly #browserProcess: () => number | undefined;
  readonly #identity: () => ProgramIdentity;
  readonly #known = new Set<bigint>();

  constructor(options: {
    browserProcess: () => number | undefined;
    identity: () => ProgramIdentity;
  }) {
    this.#browserProcess = options.browserProcess;
    this.#identity = options.identity;
  }

  /** Makes Windows show this process's notices under the program's name, with this picture. */
  async identifyProcess(pictureFile: string): Promise<void> {
    (await loadTaskbar()).identifyProcess(this.#identity(), pictureFile);
  }

  /** Gives new windows the name and icon of the program. */
  async identify(): Promise<void> {
    const { identifyWindow } = await loadTaskbar();
    for (const window of await this.windows()) {
      if (this.#known.has(window)) continue;
      this.#known.add(window);
      identifyWindow(window, this.#identity());
    }
  }

  /** Shows a progress of 0 to 1 on every button; -1 removes it. */
  showProgress(fraction: number): void {
    this.#showProgress(fraction).catch((error: unknown) =>
      log.debug('The taskbar shows no progress:', error),
    );
  }

  async setJumpList(category: string, tasks: JumpListTask[]): Promise<void> {
    const { setJumpList } = await loadTaskbar();
    setJumpList(this.#identity(), category, tasks);
  }

  /** The foremost first. */
  async windows(): Promise<bigint[]> {
    const processId = this.#browserProcess();
    if (processId === undefined) return [];
    const { windowsOf } = await loadTaskbar();
    return windowsOf(processId);
  }

  async titleOf(window: bigint): Promise<string> {
    return (await loadVisibility()).titleOf(window);
  }

  /** The page of the hidden window keeps running. */
  async hide(window: bigint): Promise<void> {
    (await loadVisibility()).hideWindow(window);
  }

  /** Returns false when the window is gone. */
  async show(window: bigint, options: { focus: boolean }): Promise<boolean> {
    return (await loadVisibility()).showWindow(window, options);
  }

  /** Lets the window take clicks and keys again. */
  async enable(window: bigint): Promise<void> {
    (await loadVisibility()).enableWindow(window);
  }

  async #showProgress(fraction: number): Promise<void> {
    const { showProgress } = await loadTaskbar();
    for (const window of await this.windows()) showProgress(window, fraction);
  }
}

// Both modules can only be loaded on Windows.

function loadTaskbar(): Promise<typeof taskbar> {
  return import('./taskbar.ts');
}

function loadVisibility(): Promise<typeof visibility> {
  return import('./window-visibility.ts');
}
