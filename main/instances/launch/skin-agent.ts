/*
 * Keeps a jar on disk together with a file that holds its SHA-1. If the two match, nothing else is
 * done. Otherwise the mirrors are searched for a source, and the jar is copied from another
 * launcher's folder or downloaded, checked, and only then put in place. Failures are logged and
 * not reported, so a caller can't tell from the result whether the jar is there.
 */
import { existsSync } from 'node:fs';
import { copyFile, mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { writeTextAtomic } from '../../base/files/atomic.ts';
import { sha1File } from '../../base/files/hash.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { createLogger } from '../../base/log.ts';
import { fetchJson } from '../../base/network/fetch-with-retry.ts';
import { streamToFileWithRetry } from '../../base/network/stream-to-file.ts';
import { service } from '../../base/service.ts';
import { singleFlight } from '../../base/single-flight.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { officialLauncherDir } from '../../core/other-launchers.ts';
import { SKIN_AGENT_JAR_PATH } from '../../core/paths.ts';

const log = createLogger('Game/SkinAgent');

const JAR_NAME = 'tarnwick-fx.jar';

/**
 * Used for the mirrors' lists and configurations, not for the download of the jar.
 */
const QUESTION = { timeoutMs: 5000, maxAttempts: 2, baseDelayMs: 400, maxDelayMs: 4000 };

interface SkinAgentSource {
  url: string;
  /** In lower case. */
  sha1: string;
}

/** The file that brings skins into the game. Games start without it too. */
export class SkinAgent {
  readonly #jar: string;
  /** The folder of another launcher, which may hold the same file. */
  readonly #otherDir: string;
  /**
   * Calls that overlap share one run, so they don't replace the same file at the same time.
   */
  readonly #ensureOnce = singleFlight<void>();

  constructor({ jar, otherDir }: { jar: string; otherDir: string }) {
    this.#jar = jar;
    this.#otherDir = otherDir;
  }

  /** Makes sure that the file is there and whole, if it can be fetched. Never fails. */
  ensure(): Promise<void> {
    return this.#ensureOnce(async () => {
      try {
        if (!(await this.#isIntact())) await this.#install();
      } catch (error) {
        log.warn(`Failed to ensure ${JAR_NAME} skin agent:`, errorMessage(error));
      }
    });
  }

  /** Compares the file with the hash that was stored with it, which needs no network. */
  async #isIntact(): Promise<boolean> {
    if (!existsSync(this.#jar)) return false;
    // Without a stored hash nothing can match, so such a jar counts as damaged and is installed
    // anew.
    const expected = await readFile(this.#hashFile, 'utf8').catch(() => undefined);
    if ((await sha1File(this.#jar)) === expected) return true;
    log.warn(`${JAR_NAME} is damaged; removing`);
    // Removed before the install is tried: if that fails, there is no jar rather than a damaged
    // one.
    await rm(this.#jar, { force: true });
    return false;
  }

  /**
   * Returns without touching the disk if no mirror is set or none names the file. A failed copy,
   * download or hash check throws, and ensure() logs it.
   */
  async #install(): Promise<void> {
    const mirrors = mirrorLists();
    if (mirrors.length === 0) return;
    const source = await findSkinAgentSource(mirrors);
    if (!source) {
      log.warn(`Could not resolve ${JAR_NAME} from any mirror; skin agent unavailable`);
      return;
    }
    await mkdir(path.dirname(this.#jar), { recursive: true });
    const other = path.join(this.#otherDir, JAR_NAME);
    // The other launcher's copy may be of a different version, so it is only taken if it has the
    // hash that the mirror names.
    const isSame = existsSync(other) && (await sha1File(other)) === source.sha1;
    await replaceFile(this.#jar, async (temporary) => {
      if (isSame) await copyFile(other, temporary);
      else await streamToFileWithRetry(source.url, temporary);
      // Checks the copied file too, as it may have changed since it was hashed. An error here
      // keeps the file from taking the jar's place.
      await assertSha1(temporary, source.sha1);
      // Stored only after the check. Should the launcher end before the jar is replaced, the hash
      // doesn't fit what is there, and the next call installs again.
      writeTextAtomic(this.#hashFile, source.sha1);
    });
    log.info(isSame ? `Reused ${JAR_NAME} from .minecraft` : `Downloaded ${JAR_NAME} skin agent`);
  }

  get #hashFile(): string {
    return `${this.#jar}.sha1`;
  }
}

export const getSkinAgent = service(
  () => new SkinAgent({ jar: SKIN_AGENT_JAR_PATH, otherDir: officialLauncherDir() }),
);

/** Each mirror lists download configurations. The first one that names the file is used. */
async function findSkinAgentSource(
  mirrors: readonly string[],
): Promise<SkinAgentSource | undefined> {
  // Mirrors and configurations are asked one after the other, so later ones get no request once a
  // source is found. A failure counts as an empty answer and doesn't end the search.
  for (const mirror of mirrors) {
    for (const config of await listConfigs(mirror)) {
      const source = await readConfig(config, mirror);
      if (source) return source;
    }
  }
  return undefined;
}

function mirrorLists(): string[] {
  const { SKIN_AGENT_MIRROR_URL, SKIN_AGENT_SECOND_MIRROR_URL } = endpointTable;
  return [SKIN_AGENT_MIRROR_URL, SKIN_AGENT_SECOND_MIRROR_URL].filter((url) => url !== '');
}

async function listConfigs(mirror: string): Promise<string[]> {
  try {
    // A list of an unexpected form counts as one without servers. The servers' keys are not used.
    const list = await fetchJson(mirror, QUESTION);
    const servers = isJsonObject(list) && isJsonObject(list.servers) ? list.servers : {};
    return Object.values(servers).filter(
      (url): url is string => typeof url === 'string' && url.endsWith('.json'),
    );
  } catch (error) {
    log.debug(`Mirror ${mirror} failed:`, errorMessage(error));
    return [];
  }
}

/**
 * Describes what is hoped for: the JSON isn't checked against it, so every level may be absent.
 */
interface DownloadConfig {
  files?: {
    [JAR_NAME]?: { downloads?: { raw?: { sha1?: unknown; path?: string; host?: string } } };
  };
}

async function readConfig(config: string, mirror: string): Promise<SkinAgentSource | undefined> {
  try {
    const { files } = await fetchJson<DownloadConfig>(config, QUESTION);
    const raw = files?.[JAR_NAME]?.downloads?.raw;
    if (typeof raw?.sha1 !== 'string') return undefined;
    // Falls back to the folder of the mirror's list, not of the configuration:
    // "x/second/servers.json" gives "x/second", and with the default path "x/second/launcher.jar".
    const host = raw.host || mirror.slice(0, mirror.lastIndexOf('/'));
    return { url: host + (raw.path || '/launcher.jar'), sha1: raw.sha1.toLowerCase() };
  } catch (error) {
    log.debug(`Config ${config} failed:`, errorMessage(error));
    return undefined;
  }
}

/**
 * Compares the hashes as text, so `expected` has to be in lower case.
 */
async function assertSha1(file: string, expected: string): Promise<void> {
  const actual = await sha1File(file);
  if (actual !== expected) throw new Error(`sha1 mismatch: expected ${expected}, got ${actual}`);
}
