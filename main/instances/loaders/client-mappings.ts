import { copyFile, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { createLogger } from '../../base/log.ts';
import { buildClientMappingsTask } from '../../gamefiles/downloads/version-tasks.ts';

const log = createLogger('Install/Loader');

/**
 * Takes the place of the processor that downloads the game's mappings: Java uses neither the
 * system's certificates nor its proxy, so that this download fails behind some virus scanners. The
 * launcher has downloaded the same file with the game. Returns false for all other processors, and
 * if that file is gone.
 */
export async function copyClientMappings(
  processorArgs: readonly string[],
  version: ResolvedVersion,
  mcVersion: string,
): Promise<boolean> {
  const target = findMappingsTarget(processorArgs, mcVersion);
  const mappings = target && buildClientMappingsTask(version);
  if (!mappings || (await mappings.shouldDownload())) return false;
  await mkdir(path.dirname(target), { recursive: true });
  await copyFile(mappings.path, target);
  log.info(`Copied the client mappings to ${target}`);
  return true;
}

/** Returns undefined if the processor does anything else, or has an option that may change the file. */
export function findMappingsTarget(args: readonly string[], mcVersion: string): string | undefined {
  const options: Record<string, string | undefined> = { '--version': mcVersion };
  for (let i = 0; i < args.length; i += 2) options[args[i]!] = args[i + 1];
  const { '--output': target, ...others } = options;
  const expected = { '--task': 'DOWNLOAD_MOJMAPS', '--side': 'client', '--version': mcVersion };
  return isDeepStrictEqual(others, expected) ? target : undefined;
}
