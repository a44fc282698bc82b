import { platformInfo, type PlatformName } from '../base/platform-info.ts';
import { buildSettings } from './build-settings.ts';
import { VERSION } from './version.ts';

const CHROME_VERSION = '149.0.0.0';

const SYSTEMS: Record<PlatformName, string> = {
  win32: 'Windows NT 10.0; Win64; x64',
  darwin: 'Macintosh; Intel Mac OS X 10_15_7',
  linux: 'X11; Linux x86_64',
};

/** Tells a service which program calls. */
export function productUserAgent(): string {
  const { makerDomain } = buildSettings;
  return `Tarnwick/${VERSION}${makerDomain && ` (${makerDomain})`}`;
}

/** For file servers that turn away what doesn't look like a browser. */
export function browserUserAgent(platform: PlatformName = platformInfo.platform): string {
  return `Mozilla/5.0 (${SYSTEMS[platform]}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${CHROME_VERSION} Safari/537.36`;
}
