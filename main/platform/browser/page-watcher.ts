/** The function through which the watcher reports; only its own world has it. */
export const REPORT_FUNCTION = 'tarnwickReport';

/** What the watcher tells of its page and of the window around it. */
export type PageReport =
  | { type: 'painted' }
  | { type: 'focus'; isFocused: boolean }
  /** The window was moved, resized, minimised or brought back; its place must be asked for. */
  | { type: 'placed' }
  | { type: 'screens'; screens: ReportedScreen[] };

export interface ReportedScreen {
  left: number;
  top: number;
  width: number;
  height: number;
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
  isPrimary: boolean;
}

/** Runs in the program's own world of each page, where the page can neither see nor change it. */
export const WATCHER = `{
  const report = (type, details) => ${REPORT_FUNCTION}(JSON.stringify({ type, ...details }));

  new PerformanceObserver((_, observer) => {
    observer.disconnect();
    report('painted');
  }).observe({ type: 'paint', buffered: true });
  // In a minimised window it would only do so once somebody wants to see it.
  addEventListener('load', () => document.hidden && report('painted'));

  const reportFocus = () => report('focus', { isFocused: document.hasFocus() });
  addEventListener('focus', reportFocus);
  addEventListener('blur', reportFocus);
  reportFocus();

  let place = '';
  const checkPlace = () => {
    const now = [screenX, screenY, outerWidth, outerHeight, document.visibilityState].join();
    if (now === place) return;
    place = now;
    report('placed');
  };
  addEventListener('resize', checkPlace);
  document.addEventListener('visibilitychange', checkPlace);
  // Nothing tells a page that its window was moved.
  setInterval(checkPlace, 1000);
  checkPlace();

  // What begins to move just as the window is minimised would stand still for minutes after its return:
  // a dialog that closes for a game would then lie over the page.
  document.addEventListener('visibilitychange', () => requestAnimationFrame(() => {
    for (const animation of document.getAnimations()) {
      if (!animation.pending || animation.playState !== 'running') continue;
      animation.startTime = document.timeline.currentTime - animation.currentTime;
    }
  }));

  // A file that is dropped where no part of the page takes it would replace the page.
  for (const type of ['dragover', 'drop']) {
    addEventListener(type, (event) => {
      if (event.defaultPrevented) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
    });
  }

  // The same for a link that asks for a window of its own.
  for (const type of ['click', 'auxclick']) {
    addEventListener(type, (event) => {
      const link = event.composedPath().find((node) => node.tagName === 'A' && node.href);
      if (!link || event.button > 1) return;
      const isElsewhere = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
      if (isElsewhere || (link.target && link.target !== '_self')) event.preventDefault();
    });
  }

  // Nor do the browser's keys and menu belong to this program.
  addEventListener('keydown', (event) => {
    const isCommand = event.ctrlKey || event.metaKey;
    const key = event.key.toLowerCase();
    // With the command key of macOS, these two hide and minimise any window.
    const isOfSystem = event.metaKey && 'hm'.includes(key);
    if (isCommand && !isOfSystem && 'ntohjpsudlkebm'.includes(key)) event.preventDefault();
    if (isCommand && event.shiftKey && event.key === 'Delete') event.preventDefault();
    if (event.key === 'F1' || event.key === 'F7') event.preventDefault();
  });
  addEventListener('contextmenu', (event) => {
    const isText = event.composedPath().some((node) => node.matches?.('input, textarea, [contenteditable]'));
    if (!isText && getSelection().isCollapsed) event.preventDefault();
  });

  const reportScreens = (all) => report('screens', {
    screens: all.map(({ left, top, width, height, availLeft, availTop, availWidth, availHeight, isPrimary }) =>
      ({ left, top, width, height, availLeft, availTop, availWidth, availHeight, isPrimary })),
  });
  const one = () => [{ left: 0, top: 0, ...pick(screen), isPrimary: true }];
  const pick = ({ width, height, availLeft, availTop, availWidth, availHeight }) =>
    ({ width, height, availLeft, availTop, availWidth, availHeight });
  if (window.getScreenDetails) {
    getScreenDetails().then((details) => {
      reportScreens(details.screens);
      details.addEventListener('screenschange', () => reportScreens(details.screens));
      details.addEventListener('currentscreenchange', () => reportScreens(details.screens));
    }, () => reportScreens(one()));
  } else {
    reportScreens(one());
  }
}
`;

/**
 * Runs beside the watcher where a window can be hidden: its close button then only asks. The browser
 * lets a page ask once the user has clicked or typed in it.
 */
export const CLOSE_GUARD = `{
  let isLeaving = false;
  const leave = () => {
    isLeaving = true;
    setTimeout(() => (isLeaving = false), 1000);
  };
  navigation.addEventListener('navigate', ({ destination }) => destination.sameDocument || leave());
  // Nothing else tells of these.
  addEventListener('keydown', ({ key, ctrlKey }) => {
    if (key === 'F5' || (ctrlKey && key.toLowerCase() === 'r')) leave();
  });
  addEventListener('beforeunload', (event) => isLeaving || event.preventDefault());
}
`;

/** Runs in the page's own world, where only the back end opens windows. */
export const PAGE_GUARD = 'window.open = () => null; undefined';
