import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { extractZip } from '../../base/files/zip-extract.ts';
import { createLogger } from '../../base/log.ts';
import { VersionManagerError } from '../version-manager-error.ts';
import type { ResolvedNative } from './resolve-libraries.ts';

const log = createLogger('Version/Native');

/**
 * Unpacks native libraries into a folder where the game finds them. An archive that is missing is
 * passed over: the game may do without it. A broken one makes the call fail.
 */
export async function extractNatives(
  natives: readonly ResolvedNative[],
  librariesDir: string,
  targetDir: string,
): Promise<void> {
  await mkdir(targetDir, { recursive: true });
  for (const { name, path, extractRules } of natives) {
    try {
      const jar = safeJoinInside(librariesDir, path);
      if (!existsSync(jar)) {
        log.warn(`Native JAR not found, skipping: ${jar}`);
        continue;
      }
      log.debug(`Extracting: ${name}`);
      const excluded = extractRules?.exclude ?? [];
      await extractZip(jar, targetDir, (entry) =>
        excluded.some((start) => entry.startsWith(start)) ? undefined : entry,
      );
      log.debug(`Finished: ${name}`);
    } catch (error) {
      log.error(`Failed to extract ${name}:`, error);
      throw new VersionManagerError(
        'NATIVE_EXTRACTION_FAILED',
        `Failed to extract native: ${name}`,
        error,
      );
    }
  }
  log.debug('All extractions complete');
}
