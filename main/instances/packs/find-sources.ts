import { errorMessage } from '../../base/errors.ts';
import { createLimiter } from '../../base/limiter.ts';
import type { ContentPlatforms } from '../../content/platforms/platform-client.ts';
import { fileWithHash } from '../../content/platforms/version-choice.ts';
import { appSettings } from '../../core/settings.ts';
import { log, type PackFile } from './modpack.ts';

const QUESTIONS_AT_ONCE = 8;

interface SearchOptions {
  /** Whether to search Modrinth also for files whose URL CurseForge withholds. */
  asksModrinth?: boolean;
}

/** Looks for URLs of the files that came without one. Some may stay without. */
export async function findSources(
  files: readonly PackFile[],
  platforms: ContentPlatforms,
  { asksModrinth = !appSettings.disableModrinthBlockedModFallback }: SearchOptions = {},
): Promise<PackFile[]> {
  const limit = createLimiter(QUESTIONS_AT_ONCE);
  const asked = await Promise.all(
    files.map((file) =>
      isWithheld(file) ? limit(() => askForUrl(file, platforms)) : Promise.resolve(file),
    ),
  );
  return findOnModrinth(asked, platforms, (file) => asksModrinth || !isWithheld(file));
}

function isWithheld({ urls, source }: PackFile): boolean {
  return urls.length === 0 && source === 'curseforge';
}

/** CurseForge may still give a URL that it leaves out of its lists. */
async function askForUrl(file: PackFile, { curseforge }: ContentPlatforms): Promise<PackFile> {
  // CurseForge can be asked for a file by its id only.
  if (!file.versionId) return file;
  try {
    const url = await curseforge.getDownloadUrl(file.projectId, file.versionId);
    return url ? { ...file, urls: [url] } : file;
  } catch (failure) {
    return { ...file, failure };
  }
}

/** Many authors also offer on Modrinth the files whose URL CurseForge withholds. */
async function findOnModrinth(
  files: PackFile[],
  { modrinth }: ContentPlatforms,
  mayAsk: (file: PackFile) => boolean,
): Promise<PackFile[]> {
  const isSought = (file: PackFile): boolean => file.urls.length === 0 && mayAsk(file);
  const hashes = files.flatMap((file) => (isSought(file) ? (file.hashes.sha1 ?? []) : []));
  if (hashes.length === 0) return files;
  try {
    const versions = await modrinth.batchGetVersionsFromHashes(hashes, 'sha1');
    return files.map((file) => {
      const { sha1 = '' } = file.hashes;
      const version = versions.get(sha1);
      const url = version && fileWithHash(version, sha1)?.url;
      if (!url || file.urls.length > 0) return file;
      log.info(`Found blocked mod on Modrinth: ${file.path}`);
      return { ...file, urls: [url] };
    });
  } catch (failure) {
    log.warn('Modrinth blocked-file fallback lookup failed:', errorMessage(failure));
    return files.map((file) => (isSought(file) ? { ...file, failure } : file));
  }
}
