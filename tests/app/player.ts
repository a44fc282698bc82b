import { mkdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'puppeteer-core';
import { onTestFailed } from 'vitest';
import { waitFor, type Program } from './program.ts';

const PICTURES = path.join(import.meta.dirname, '../../screenshots');

/** Waits for the end of short animations. Longer ones, such as a countdown, go on. */
const MOVEMENT_ENDS = `Promise.allSettled(
  document.getAnimations()
    .filter(({ effect }) => effect.getComputedTiming().endTime < 1000)
    .map(({ finished }) => finished),
)`;

const HEARS_DRAG = `new Promise((resolve) => {
  for (const type of ['dragenter', 'dragover']) addEventListener(type, resolve, { once: true });
})`;

const NEXT_PICTURE = `new Promise((resolve) => requestAnimationFrame(() => resolve()))`;

/**
 * Whether a press would reach the element: a closing dialog may still lie above it. Also true if
 * the page has replaced the element: the press then fails at once and is repeated on the new one.
 */
const IS_REACHABLE = new Function(
  'element',
  `if (!element.isConnected) return true;
  element.scrollIntoView({ block: 'nearest', behavior: 'instant' });
  const { x, y, width, height } = element.getBoundingClientRect();
  const hit = document.elementFromPoint(x + width / 2, y + height / 2);
  return !element.closest('[inert]') && (!hit || element.contains(hit) || hit.contains(element));`,
) as () => boolean;

/** Stands for a player at the main window, who finds buttons and fields by their names. */
export class Player {
  readonly page: Page;
  /** The folder in which `take` saves pictures of the window. */
  readonly pictures: string;
  #taken = 0;

  private constructor(page: Page, pictures: string) {
    this.page = page;
    this.pictures = pictures;
  }

  /** `road` names the folder of the pictures. */
  static async at(program: Program, road: string): Promise<Player> {
    const pictures = path.join(PICTURES, road);
    rmSync(pictures, { recursive: true, force: true });
    mkdirSync(pictures, { recursive: true });
    return new Player(await program.window(), pictures);
  }

  /** Returns a player for the program after a restart, with the same folder for pictures. */
  async goesOnWith(program: Program): Promise<Player> {
    const next = new Player(await program.window(), this.pictures);
    next.#taken = this.#taken;
    return next;
  }

  /** Signs a player in and skips the questions of the launcher's first start. */
  static async signedIn(program: Program, road: string): Promise<Player> {
    const player = await Player.at(program, road);
    await program.api(async (api) => {
      await api.auth.initialize();
      await api.auth.loginOffline('Marlowe');
      await api.settings.set({ analyticsConsentChosen: true });
    });
    await player.page.evaluate(`
      localStorage.setItem('hasFirstRunCompleted', 'true');
      localStorage.setItem('performanceModeSuggested', 'true');
    `);
    await player.page.reload();
    await player.button('Library').wait();
    return player;
  }

  /** Call this first in a long test. If the test fails, it saves a picture and prints the log. */
  explainFailure(program: Program): void {
    onTestFailed(async () => {
      // The window may be gone.
      await this.take('failed').catch(() => {});
      console.error(`The window as it was: ${this.pictures}\n${program.log().slice(-3000)}`);
    });
  }

  button(name: string) {
    return this.page.locator(`::-p-aria([name="${name}"][role="button"])`);
  }

  press(name: string): Promise<void> {
    return this.button(name).filter(IS_REACHABLE).click();
  }

  /** The page beneath may have a button of the same name. */
  pressInDialog(name: string): Promise<void> {
    return this.page
      .locator(`[role="dialog"] ::-p-aria([name="${name}"][role="button"])`)
      .filter(IS_REACHABLE)
      .click();
  }

  see(text: string): Promise<void> {
    return this.page.locator(`::-p-text(${text})`).wait() as Promise<never>;
  }

  async seeNoDialog(): Promise<void> {
    await this.page.waitForFunction(`!document.querySelector('[role="dialog"]')`);
  }

  fill(field: string, text: string): Promise<void> {
    return this.page.locator(`::-p-aria([name="${field}"][role="textbox"])`).fill(text);
  }

  /** Types the text into the focused field, which must be empty, then cuts and pastes it. */
  async paste(text: string): Promise<void> {
    const { keyboard } = this.page;
    await keyboard.type(text);
    for (const command of ['SelectAll', 'Cut', 'Paste']) {
      await keyboard.press('Control', { commands: [command] });
    }
  }

  /** Drops the files onto the middle of the window, as if from a file manager. */
  async drop(...files: string[]): Promise<void> {
    const session = await this.page.createCDPSession();
    const { x, y } = (await this.page.evaluate(
      `({ x: Math.round(innerWidth / 2), y: Math.round(innerHeight / 2) })`,
    )) as { x: number; y: number };
    const data = { items: [], files, dragOperationsMask: 1 };
    // The browser drops files only once it knows that the page has accepted a "dragOver". It knows
    // this by the time a second "dragOver" reaches the page.
    for (const type of ['dragEnter', 'dragOver', 'dragOver'] as const) {
      const heard = this.page.evaluate(HEARS_DRAG);
      await this.page.evaluate(NEXT_PICTURE);
      await session.send('Input.dispatchDragEvent', { type, x, y, data });
      await heard;
      await this.page.evaluate(NEXT_PICTURE);
    }
    await session.send('Input.dispatchDragEvent', { type: 'drop', x, y, data });
    // The session stays open: after its end, the page couldn't read the files any more.
  }

  /** Waits until the launcher has minimised its window for a game, then restores the window. */
  async fetchWindowBack(): Promise<void> {
    const session = await this.page.createCDPSession();
    const { windowId } = await session.send('Browser.getWindowForTarget');
    await waitFor('the window to make room', async () => {
      const { bounds } = await session.send('Browser.getWindowBounds', { windowId });
      return bounds.windowState === 'minimized' || undefined;
    });
    const bounds = { windowState: 'normal' } as const;
    await session.send('Browser.setWindowBounds', { windowId, bounds });
    await session.detach();
  }

  /** Saves a picture of the window, once short animations have ended. */
  async take(name: string): Promise<void> {
    await this.page.evaluate(MOVEMENT_ENDS);
    const file = `${String(++this.#taken).padStart(2, '0')}-${name}.png`;
    await this.page.screenshot({ path: path.join(this.pictures, file) as `${string}.png` });
  }
}
