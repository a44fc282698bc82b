/*
 * Finds the newest release of the player's channel and decides whether stable is worth offering
 * beside it. Two requests run side by side for a player on another channel, and offeredStable then
 * weighs the two answers. A failed side request only means that nothing is offered, while a
 * failure of the main one reaches the caller, unless a 404 leads back to stable. Nothing is kept
 * between calls.
 */
import type { UpdateChannel } from '../../../bridge/records/updater.ts';
import { createLogger } from '../../base/log.ts';
import { evaluateCrossChannelOffer, isOlder } from './channels.ts';
import { ManifestHttpError, type ReleaseManifest } from './release-manifest.ts';

const log = createLogger('Updater');

export type FetchManifest = (channel: UpdateChannel) => Promise<ReleaseManifest>;

export interface NewestRelease {
  /** "stable" when the maker has given up the one that was asked for. */
  channel: UpdateChannel;
  manifest: ReleaseManifest;
  /** The stable release, where it is newer than everything the player has on another channel. */
  offered: ReleaseManifest | undefined;
}

/** What the maker has released last for a player of this channel. */
export async function findNewestRelease(
  wanted: UpdateChannel,
  installed: string,
  fetchManifest: FetchManifest,
): Promise<NewestRelease> {
  // Not awaited yet, so it overlaps with the main request. It can't become an unhandled rejection
  // if that one throws first, because fetchStable turns its own failure into undefined.
  const stable = wanted === 'stable' ? undefined : fetchStable(fetchManifest);
  const { channel, manifest } = await fetchOrReturnToStable(wanted, fetchManifest);
  const offered = offeredStable({ channel, manifest, offered: await stable }, installed);
  return { channel, manifest, offered };
}

async function fetchStable(fetchManifest: FetchManifest): Promise<ReleaseManifest | undefined> {
  try {
    return await fetchManifest('stable');
  } catch (error) {
    log.warn('Cross-channel stable check failed (non-fatal):', error);
    return undefined;
  }
}

async function fetchOrReturnToStable(
  channel: UpdateChannel,
  fetchManifest: FetchManifest,
): Promise<Omit<NewestRelease, 'offered'>> {
  try {
    return { channel, manifest: await fetchManifest(channel) };
  } catch (error) {
    const isGone = error instanceof ManifestHttpError && error.status === 404;
    // Only a 404 means that the channel is gone. After a 503 or a lost connection the player stays
    // on his channel, and stable itself has nothing to fall back to.
    if (!isGone || channel === 'stable') throw error;
    log.warn(`Channel "${channel}" manifest 404'd from all sources; reverting to stable`);
    return { channel: 'stable', manifest: await fetchManifest('stable') };
  }
}

function offeredStable(
  { channel, manifest, offered: stable }: NewestRelease,
  installed: string,
): ReleaseManifest | undefined {
  if (!stable || (channel === 'nightly' && isOlder(installed, manifest.latest))) return undefined;
  const { offer, reason } = evaluateCrossChannelOffer({
    channel,
    installed,
    latest: manifest.latest,
    latestStable: stable.latest,
    minimumSupported: manifest.minimumSupportedVersion,
  });
  if (offer) return stable;
  // Both are ordinary outcomes and would only fill the log. 'on-stable' comes up after a return to
  // stable, when the side request has still brought a candidate.
  if (reason !== 'on-stable' && reason !== 'not-newer-than-channel') {
    log.info(`Cross-channel offer skipped (${reason})`);
  }
  return undefined;
}
