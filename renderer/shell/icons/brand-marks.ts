/** Marks of platforms and launchers, drawn in the current text colour. Show them by `RawSvgIcon`. */

/** A flame over a mountain lake. */
export const APP_LOGO_SVG = `<svg viewBox="0 0 24 24" fill="currentColor">
  <path d="M12.3 1.5c.5 2.9 4.9 5 4.9 9.4a5.2 5.2 0 0 1-10.4 0c0-2.3 1.1-3.6 2.2-4.9.3 1.3.9 2 1.6 2.3.1-2.5.4-4.8 1.7-6.8Z"/>
  <path d="M2 18.2c1.7 0 1.7 1.1 3.3 1.1s1.7-1.1 3.4-1.1 1.6 1.1 3.3 1.1 1.7-1.1 3.3-1.1 1.7 1.1 3.4 1.1 1.6-1.1 3.3-1.1v2.1c-1.7 0-1.7 1.1-3.3 1.1s-1.7-1.1-3.4-1.1-1.6 1.1-3.3 1.1-1.7-1.1-3.3-1.1-1.7 1.1-3.4 1.1-1.6-1.1-3.3-1.1Z"/>
</svg>`;
