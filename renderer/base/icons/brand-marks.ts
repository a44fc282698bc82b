/**
 * Marks that stand for platforms and launchers, drawn in the current text colour. All are our own
 * drawings, none is anybody's logo. Show them by `RawSvgIcon`.
 */

/** A peak and its mirror image in a tarn, like the program's icon. */
export const APP_LOGO_SVG = `<svg viewBox="0 0 24 24" fill="currentColor">
  <path d="M10 2h4v2h2v3h2v3h2v3H4v-3h2V7h2V4h2V2Z"/>
  <path d="M1 14.5h22v2H1z" opacity=".55"/>
  <path d="M6 18h12v2h-3v2H9v-2H6v-2Z" opacity=".8"/>
</svg>`;

/** The letter M on a round tile. */
export const MODRINTH_MARK_SVG = `<svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">
  <circle cx="12" cy="12" r="9.5"/>
  <path d="M8 15.5v-7l4 4.5 4-4.5v7"/>
</svg>`;

/** The letter C on a square tile. */
export const CURSEFORGE_MARK_SVG = `<svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">
  <rect x="2.5" y="2.5" width="19" height="19" rx="5"/>
  <path d="M15.5 9.2a4.2 4.2 0 1 0 0 5.6"/>
</svg>`;

/** A window with a start button. */
export const OFFICIAL_LAUNCHER_MARK_SVG = `<svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">
  <rect x="2.5" y="4" width="19" height="16" rx="3"/>
  <path d="M2.5 8.5h19M10.5 11.5v5l4-2.5-4-2.5Z"/>
</svg>`;

export const PRISM_MARK_SVG = `<svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">
  <path d="M9 4 2.5 17l9 3.5L9 4ZM9 4l7-1 5.5 13-10 4.5"/>
</svg>`;

/** A speech bubble with two eyes. */
export const DISCORD_MARK_SVG = `<svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">
  <path d="M4 5h16a1.5 1.5 0 0 1 1.5 1.5v9A1.5 1.5 0 0 1 20 17h-7l-5 3.5V17H4a1.5 1.5 0 0 1-1.5-1.5v-9A1.5 1.5 0 0 1 4 5ZM9 10.5v1M15 10.5v1"/>
</svg>`;

export const X_MARK_SVG = `<svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">
  <path d="M4.5 4.5h3.8l11.2 15h-3.8ZM19 4.5l-6 6.4M5 19.5l6-6.4"/>
</svg>`;

/** A screen with a play button. */
export const YOUTUBE_MARK_SVG = `<svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">
  <rect x="2.5" y="5" width="19" height="14" rx="4"/>
  <path d="m10.5 9.5 4 2.5-4 2.5Z" fill="currentColor"/>
</svg>`;

/** A face with one antenna. */
export const REDDIT_MARK_SVG = `<svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">
  <path d="M12 8.5c5 0 9 2.7 9 6s-4 6-9 6-9-2.7-9-6 4-6 9-6ZM12 8.5l1-4.5 4 1M9 13.5v.5M15 13.5v.5M9.5 17c1.5.8 3.5.8 5 0"/>
</svg>`;

export const MICROSOFT_MARK_SVG = `<svg viewBox="0 0 24 24" fill="currentColor">
  <path d="M3 3h8.4v8.4H3zM12.6 3H21v8.4h-8.4zM3 12.6h8.4V21H3zM12.6 12.6H21V21h-8.4z"/>
</svg>`;
