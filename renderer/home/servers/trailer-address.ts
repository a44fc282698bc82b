const PLAYER_HOSTS = ['www.youtube.com', 'www.youtube-nocookie.com'];

/** The address, when it is that of a video player that may be embedded. */
export function trailerAddress(address: string | undefined): string | undefined {
  const url = URL.parse(address ?? '');
  const isPlayer =
    url?.protocol === 'https:' &&
    PLAYER_HOSTS.includes(url.host) &&
    url.pathname.startsWith('/embed/');
  return isPlayer ? url.href : undefined;
}
