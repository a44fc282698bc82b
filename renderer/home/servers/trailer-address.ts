import { VIDEO_PLAYERS } from '../../../bridge/public-hosts.ts';

/** Returns the address if it belongs to a video player that pages may embed. */
export function trailerAddress(address: string | undefined): string | undefined {
  const href = URL.parse(address ?? '')?.href;
  return VIDEO_PLAYERS.some((player) => href?.startsWith(player)) ? href : undefined;
}
