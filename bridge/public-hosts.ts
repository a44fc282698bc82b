/** The public log-paste service that shared logs are uploaded to. Texts of the pages name it too. */
export const LOG_PASTE_HOST = 'mclo.gs';

/**
 * Tarnwick's own web site. Until it has a domain this is a reserved name that nobody else can
 * register, so that no link leads players to a stranger.
 */
export const WEBSITE_HOST = 'tarnwick.example';

/** The addresses of videos that a page may embed begin with one of these. */
export const VIDEO_PLAYERS = [
  'https://www.youtube.com/embed/',
  'https://www.youtube-nocookie.com/embed/',
];
