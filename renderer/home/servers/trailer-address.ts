import { VIDEO_PLAYERS } from '../../../bridge/public-hosts.ts';

/** The address, when it is that of a video player that may be embedded. */
export function trailerAddress(address: string | undefined): string | undefined {
  const href = URL.parse(address ?? '')?.href;
  return VIDEO_PLAYERS.some((player) => href?.startsWith(player)) ? href : undefined;
}
