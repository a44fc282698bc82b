/*
 * Drives the page of a running launcher by keyboard, clicks and browser events, and checks what it
 * shows and saves. One program and one page serve all the tests, which build on each other: the
 * first logs in and answers the opening questions, and the last layout case leaves the page in
 * English, where the final test looks for "Library".
 */
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServices, type Services } from '../services/all.ts';
import { Program } from './program.ts';

let services: Services;
let program: Program;
let page: Page;

beforeAll(async () => {
  services = await startServices();
  program = await Program.start(services);
  page = await program.window();
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

const see = (text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true });

async function pressUntil(key: 'Tab', text: string): Promise<void> {
  await see(text);
  // Ten presses are the limit, so an element that can't be reached ends in a clear error instead
  // of endless tabbing.
  for (let presses = 0; presses < 10; presses++) {
    await page.keyboard.press(key);
    const focused = await page.evaluate('document.activeElement?.textContent?.trim()');
    if (focused === text) return;
  }
  throw new Error(`The keyboard doesn't reach "${text}"`);
}

/** Tells the page that it loses and gets the focus: without a screen it always has it. */
async function leaveAndReturn(): Promise<void> {
  const session = await page.createCDPSession();
  let contextId: number | undefined;
  // The listener must come before `Runtime.enable`, which reports the contexts that already exist
  // through this event.
  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.name === 'tarnwick') contextId = context.id;
  });
  await session.send('Runtime.enable');
  for (const [event, hasFocus] of Object.entries({ blur: false, focus: true })) {
    // `hasFocus` is replaced before the event is sent, so a listener that asks it gets the answer
    // that fits. The blur comes first, as a return needs a leave before it.
    const expression = `document.hasFocus = () => ${hasFocus}; dispatchEvent(new Event('${event}'))`;
    await session.send('Runtime.evaluate', { contextId, expression });
  }
}

test('a returning player answers the questions of the first start by keyboard', async () => {
  await program.api((api) => api.auth.loginOffline('Newcomer'));
  await page.reload();
  await pressUntil('Tab', 'No thanks');
  await page.keyboard.press('Enter');
  await page.waitForFunction(`!document.body.textContent.includes('No thanks')`);
  await see('Early access');
  await page.keyboard.press('Escape');
  await page.waitForFunction(`!document.querySelector('[role="dialog"]')`);
  expect(await program.api((api) => api.settings.getAll())).toMatchObject({
    analyticsConsentChosen: true,
    disableAnalytics: true,
  });
});

test.each([
  ['classic', 'pl', 'Biblioteka'],
  ['modern', 'en', 'Library'],
])('the %s layout leads to a page and back', async (layout, locale, library) => {
  await page.evaluate(
    (layout, locale) => {
      localStorage.setItem('quenfall-layout-mode', layout);
      localStorage.setItem('preferred-locale', locale);
      localStorage.setItem('performanceModeSuggested', 'true');
    },
    layout,
    locale,
  );
  // The stored layout and language take effect when the page loads again.
  await page.reload();
  const entry = await page.waitForSelector(`::-p-aria([name="${library}"][role="button"])`);
  const isCurrent = (current: boolean) =>
    page.waitForFunction(
      (button, current) => (button?.getAttribute('aria-current') !== null) === current,
      {},
      entry,
      current,
    );
  await isCurrent(false);
  await entry!.click();
  await isCurrent(true);
  // Alt with the left arrow is the browser's shortcut for going back in the history.
  await page.keyboard.down('Alt');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.up('Alt');
  await isCurrent(false);
});

test('animations that the browser held back begin with the first frame of a window that returns', async () => {
  const isHeldBack = await page.evaluate(`new Promise((resolve) => {
    // As any other, it would begin only once this picture is drawn.
    const movement = document.body.animate([], 1000);
    document.dispatchEvent(new Event('visibilitychange'));
    requestAnimationFrame(() => resolve(movement.pending));
  })`);
  // `pending` is read before the frame is drawn. False means that the animation was begun in
  // answer to the event, not left to the browser.
  expect(isHeldBack).toBe(false);
});

test('instances that were added to the library’s file from outside show when the player returns to the window', async () => {
  const file = path.join(program.home, 'data', 'instances.json');
  const { instances } = JSON.parse(readFileSync(file, 'utf8'));
  // Copying an existing instance gives the new one the fields of a real record; only its identity
  // and type differ.
  const old = { ...instances[0], id: 'old-days', name: 'Old days', type: 'custom' };
  writeFileSync(file, JSON.stringify({ instances: [...instances, old] }));
  await leaveAndReturn();
  const library = await page.waitForSelector('::-p-aria([name="Library"][role="button"])');
  await library!.click();
  await see('Old days');
});
