import { readFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { errorMessage } from '../../base/errors.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';
import { RESOURCES_DIR } from '../../core/paths.ts';
import type { ResolvedLibrary } from '../../gamefiles/libraries/resolve-libraries.ts';

const log = createLogger('Game/Command');

/**
 * A log4j before 2.10 obeys "${jndi:…}" in whatever it logs, also in the chat, unless its settings
 * forbid that: a stranger could steal the player's session. Mojang has repaired one such version.
 */
const OLD_LOG4J = /^org\.apache\.logging\.log4j:log4j-core:2\.\d\b(?!-beta9-fixed)/;

/** Returns the argument that names the settings of the game's log, if there are any. */
export function logSettingsArguments(
  { logging }: Pick<ResolvedVersion, 'logging'>,
  classpath: readonly ResolvedLibrary[],
  assetsDir: string,
): string[] {
  const { argument, file } = logging?.client ?? {};
  const settings = argument && file?.id && safeJoinInside(assetsDir, 'log_configs', file.id);
  const isOld = classpath.some(({ name }) => OLD_LOG4J.test(name));
  if (isOld && !(settings && forbidLookups(settings))) {
    return [`-Dlog4j.configurationFile=${ownSettings()}`];
  }
  return settings ? [argument.replace('${path}', () => settings)] : [];
}

function forbidLookups(settings: string): boolean {
  try {
    return /nolookups|RegexFilter/.test(readFileSync(settings, 'utf8'));
  } catch (error) {
    log.warn("The version's log settings can't be read:", errorMessage(error));
    return false;
  }
}

/** As an address, the file is found in every folder. Log4j would misread a "+" or a comma there. */
function ownSettings(): string {
  const { href } = pathToFileURL(path.join(RESOURCES_DIR, 'old-log4j.xml'));
  return href.replace(/[+,]/g, encodeURIComponent);
}
