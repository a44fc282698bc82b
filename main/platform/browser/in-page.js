/** @import { commandLetter as CommandLetter } from '../../../bridge/command-letter.ts' */
/** @import { PageReport, ReportedScreen } from './page-watcher.ts' */

/**
 * Watches a page from an isolated world, where the page's scripts can neither see nor change this
 * function. It is sent there as text, so it can use nothing from outside its body.
 *
 * This file is JavaScript because the back end's TypeScript settings lack the types of web pages.
 * It is checked with the settings of `renderer/`.
 *
 * @param {(report: PageReport) => void} report
 * @param {typeof CommandLetter} commandLetter
 * @param {{ asksToClose: boolean }} options
 */
export function watchPage(report, commandLetter, { asksToClose }) {
  watchPaint();
  watchFocus();
  watchPlace();
  void watchScreens();
  letMovementsEnd();
  keepFilesOut();
  keepLinksIn();
  keepBrowserOut();
  if (asksToClose) askToClose();

  function watchPaint() {
    const painted = () => report({ type: 'painted' });
    new PerformanceObserver((_, observer) => {
      observer.disconnect();
      painted();
    }).observe({ type: 'paint', buffered: true });
    // A minimised window doesn't paint: there it is enough that the page has loaded.
    addEventListener('load', () => document.hidden && painted());
  }

  function watchFocus() {
    const reportFocus = () => report({ type: 'focus', isFocused: document.hasFocus() });
    addEventListener('focus', reportFocus);
    addEventListener('blur', reportFocus);
    reportFocus();
  }

  function watchPlace() {
    let place = '';
    const checkPlace = () => {
      const now = [screenX, screenY, outerWidth, outerHeight, document.visibilityState].join();
      if (now === place) return;
      place = now;
      report({ type: 'placed' });
    };
    addEventListener('resize', checkPlace);
    document.addEventListener('visibilitychange', checkPlace);
    // Nothing tells a page that its window was moved.
    setInterval(checkPlace, 1000);
    checkPlace();
  }

  async function watchScreens() {
    /**
     * Copies the values, since the browser's own object would be empty as JSON.
     * @param {ReportedScreen} screen
     */
    const toRecord = (screen) => {
      const { left, top, width, height, isPrimary } = screen;
      const { availLeft, availTop, availWidth, availHeight } = screen;
      return { left, top, width, height, availLeft, availTop, availWidth, availHeight, isPrimary };
    };
    /** @param {ReportedScreen[]} screens */
    const reportScreens = (screens) => report({ type: 'screens', screens: screens.map(toRecord) });

    /** @type {Window & { getScreenDetails?: () => Promise<EventTarget & { screens: ReportedScreen[] }> }} */
    const browser = window;
    const details = await browser.getScreenDetails?.().catch(() => undefined);
    if (!details) {
      // The browser describes only the window's current screen, without that screen's position.
      const { width, height, availWidth, availHeight } = screen;
      const { availLeft, availTop } = /** @type {ReportedScreen & Screen} */ (screen);
      const available = { availLeft, availTop, availWidth, availHeight };
      reportScreens([{ left: 0, top: 0, width, height, ...available, isPrimary: true }]);
      return;
    }
    reportScreens(details.screens);
    for (const change of ['screenschange', 'currentscreenchange']) {
      details.addEventListener(change, () => reportScreens(details.screens));
    }
  }

  /**
   * Resumes animations when the window comes back. If it was minimised just as they began, they
   * would stand still for minutes: a dialog that closes as a game starts would stay on the page.
   */
  function letMovementsEnd() {
    const goOn = () => {
      for (const animation of document.getAnimations()) {
        if (!animation.pending || animation.playState !== 'running') continue;
        animation.startTime = Number(document.timeline.currentTime) - Number(animation.currentTime);
      }
    };
    document.addEventListener('visibilitychange', () => requestAnimationFrame(goOn));
  }

  /** Prevents the browser from opening a dropped file in place of the page. */
  function keepFilesOut() {
    for (const type of /** @type {const} */ (['dragover', 'drop'])) {
      addEventListener(type, (event) => {
        if (event.defaultPrevented) return;
        event.preventDefault();
        if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
      });
    }
  }

  /** Prevents links from opening new windows. */
  function keepLinksIn() {
    for (const type of /** @type {const} */ (['click', 'auxclick'])) {
      addEventListener(type, (event) => {
        const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
        if (!link?.href || event.button > 1) return;
        const isElsewhere = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
        if (isElsewhere || (link.target && link.target !== '_self')) event.preventDefault();
      });
    }
  }

  /** Turns off the browser's keyboard shortcuts and, except for text, its context menu. */
  function keepBrowserOut() {
    const refused = [...'ntohjpsudlkebm'];
    addEventListener('keydown', (event) => {
      const { key, metaKey, ctrlKey, shiftKey } = event;
      const letter = commandLetter(event);
      // With the command key of macOS, these two hide and minimise any window.
      const isOfSystem = metaKey && (letter === 'h' || letter === 'm');
      if (letter && !isOfSystem && refused.includes(letter)) event.preventDefault();
      if ((ctrlKey || metaKey) && shiftKey && key === 'Delete') event.preventDefault();
      if (key === 'F1' || key === 'F7') event.preventDefault();
    });
    addEventListener('contextmenu', (event) => {
      const isText = event
        .composedPath()
        .some(
          (node) => node instanceof Element && node.matches('input, textarea, [contenteditable]'),
        );
      if (!isText && getSelection()?.isCollapsed) event.preventDefault();
    });
  }

  /**
   * Makes the window's close button ask the program instead of closing the window. The browser
   * allows this as soon as the user has clicked or typed in the page.
   */
  function askToClose() {
    let isLeaving = false;
    const leave = () => {
      isLeaving = true;
      setTimeout(() => (isLeaving = false), 1000);
    };
    navigation.addEventListener('navigate', ({ destination }) => {
      if (!destination.sameDocument) leave();
    });
    // No other event tells that these keys load the page again.
    addEventListener('keydown', (event) => {
      if (event.key === 'F5' || commandLetter(event) === 'r') leave();
    });
    addEventListener('beforeunload', (event) => {
      if (!isLeaving) event.preventDefault();
    });
  }
}
