import { commandLetter } from '../../../bridge/command-letter.ts';
import { watchPage } from './in-page.js';

/** The watcher reports through this function, which the page's own scripts can't call. */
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

/** Returns the script that starts the watcher in a page. */
export function watcherText(options: { asksToClose: boolean }): string {
  const report = `(report) => ${REPORT_FUNCTION}(JSON.stringify(report))`;
  return `(${watchPage})(${report}, ${commandLetter}, ${JSON.stringify(options)})`;
}

/** Runs in the page itself, whose scripts then can't open windows: only the back end can. */
export const PAGE_GUARD = 'window.open = () => null; undefined';
