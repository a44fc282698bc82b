import { gt, lt, valid } from 'semver';
import type { UpdateChannel } from '../../../bridge/records/updater.ts';
import { endpointTable } from '../endpoints.ts';

export const BUILD_CHANNEL: UpdateChannel = 'stable';

const CHANNELS: readonly unknown[] = ['stable', 'beta', 'nightly'] satisfies UpdateChannel[];

export function isUpdateChannel(value: unknown): value is UpdateChannel {
  return CHANNELS.includes(value);
}

export function isChannelSwitchAllowed(current: UpdateChannel, wanted: UpdateChannel): boolean {
  return wanted !== 'nightly' || current === 'nightly';
}

/** Whether `endpoints.ts` has addresses for the release manifests and for the releases. */
export function hasUpdateSources(): boolean {
  return manifestSources('stable').length > 0 && feedsFor('stable', '0.0.0').length > 0;
}

/** The addresses of a channel's release manifest, the first choice first. */
export function manifestSources(channel: UpdateChannel): string[] {
  const { UPDATER_MANIFEST_BASE_URL, UPDATER_FEED_BASE_URL } = endpointTable;
  return [UPDATER_MANIFEST_BASE_URL, UPDATER_FEED_BASE_URL]
    .filter((base) => base !== '')
    .map((base) => `${base}/${channel}/releases.json`);
}

/** Returns a list with the address of the release's folder; empty if `endpoints.ts` has none. */
export function feedsFor(channel: UpdateChannel, version: string): string[] {
  const { UPDATER_FEED_BASE_URL, UPDATER_RELEASES_URL } = endpointTable;
  if (channel === 'nightly')
    return UPDATER_FEED_BASE_URL ? [`${UPDATER_FEED_BASE_URL}/nightly/`] : [];
  return UPDATER_RELEASES_URL ? [`${UPDATER_RELEASES_URL}/download/v${version}/`] : [];
}

/** Where the player gets a release by hand; an empty text if there is no such place. */
export function downloadPageFor(channel: UpdateChannel): string {
  const { UPDATER_FEED_BASE_URL, UPDATER_RELEASES_URL, WEBSITE_DOWNLOADS_URL } = endpointTable;
  if (channel === 'nightly') return UPDATER_FEED_BASE_URL && `${UPDATER_FEED_BASE_URL}/nightly/`;
  return WEBSITE_DOWNLOADS_URL || UPDATER_RELEASES_URL;
}

/** The disk image of a release for this machine. */
export function macDownloadUrl(
  { version, files }: { version: string; files: readonly { url: string }[] },
  channel: UpdateChannel,
  arch: string = process.arch,
): string | undefined {
  const images = files.map(({ url }) => url).filter((url) => url.endsWith('.dmg'));
  const image = images.find((url) => url.includes(arch === 'arm64' ? 'arm64' : 'x64')) ?? images[0];
  return image && URL.parse(image, feedsFor(channel, version)[0])?.href;
}

export interface KnownVersions {
  channel: UpdateChannel;
  installed: string;
  /** The channel's newest version. */
  latest: string;
  latestStable: string;
  minimumSupported: string | undefined;
}

export interface CrossChannelOffer {
  offer: boolean;
  reason:
    | 'on-stable'
    | 'invalid-stable'
    | 'not-newer-than-channel'
    | 'not-newer-than-installed'
    | 'below-policy-minimum'
    | 'eligible';
}

/** Offers the stable release to players on other channels if it is newer than what they have. */
export function evaluateCrossChannelOffer(versions: KnownVersions): CrossChannelOffer {
  const { channel, installed, latest, latestStable, minimumSupported } = versions;
  const no = (reason: CrossChannelOffer['reason']) => ({ offer: false, reason });
  if (channel === 'stable') return no('on-stable');
  if (!valid(latestStable)) return no('invalid-stable');
  if (valid(latest) && !gt(latestStable, latest)) return no('not-newer-than-channel');
  if (valid(installed) && !gt(latestStable, installed)) return no('not-newer-than-installed');
  if (isOlder(latestStable, minimumSupported)) return no('below-policy-minimum');
  return { offer: true, reason: 'eligible' };
}

/** Returns false if one of the versions is invalid. */
export function isOlder(version: string, than: string | undefined): boolean {
  return valid(version) !== null && valid(than) !== null && lt(version, than!);
}
