import { open, readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Game/Analysis');

const READ_BYTES = 2 * 1024 * 1024;

/** What Java writes into its error file when it crashes. */
export interface HsErrInfo {
  filename: string;
  /** The line that names the module in which Java crashed, or says that memory was short. */
  problematicFrame?: string;
  insufficientMemory: boolean;
  /** Whether the page file, with which Windows extends the memory, is turned off. */
  pageFileDisabled: boolean;
  jreVersion?: string;
  physicalMemoryMB?: number;
  pageFileMB?: number;
}

/** Reads the newest error file that was written since `launchedAt`, a time in milliseconds. */
export async function findHsErrLog(
  instanceDir: string,
  launchedAt: number,
): Promise<HsErrInfo | undefined> {
  try {
    const names = (await readdir(instanceDir)).filter((name) => /^hs_err_pid\d+\.log$/i.test(name));
    const files = await Promise.all(
      names.map(async (name) => {
        const file = path.join(instanceDir, name);
        return { name, file, stats: await stat(file) };
      }),
    );
    const [newest] = files
      .filter(({ stats }) => stats.isFile() && stats.mtimeMs >= launchedAt)
      .sort((a, b) => b.stats.mtimeMs - a.stats.mtimeMs);
    if (!newest) return undefined;
    log.info(`Analysing JVM error file ${newest.name}`);
    return parseHsErrLog(newest.name, await readBeginning(newest.file));
  } catch (error) {
    log.warn('Failed to read JVM error file:', error);
    return undefined;
  }
}

async function readBeginning(file: string): Promise<string> {
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(READ_BYTES), 0, READ_BYTES, 0);
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await handle.close();
  }
}

function parseHsErrLog(filename: string, text: string): HsErrInfo {
  const lines = text.split(/\r?\n/);
  const firstMatch = (pattern: RegExp): string | undefined => {
    for (const line of lines) {
      const match = pattern.exec(line);
      if (match) return match[1]!.trim();
    }
    return undefined;
  };
  const megabytes = (pattern: RegExp): number | undefined => {
    const digits = firstMatch(pattern);
    return digits === undefined ? undefined : Number(digits);
  };

  const jreVersion = firstMatch(/^#\s*JRE version:(.*)/);
  const physicalMemoryMB = megabytes(/Memory:.*?physical\s+(\d+)M/);
  const pageFileMB = megabytes(/TotalPageFile size\s+(\d+)M/);
  return {
    filename,
    ...reasonOf(lines),
    pageFileDisabled: physicalMemoryMB !== undefined && physicalMemoryMB === pageFileMB,
    ...(jreVersion !== undefined && { jreVersion }),
    ...(physicalMemoryMB !== undefined && { physicalMemoryMB }),
    ...(pageFileMB !== undefined && { pageFileMB }),
  };
}

const FRAME_MARKER = '# Problematic frame:';
const MEMORY_MARKER =
  '# There is insufficient memory for the Java Runtime Environment to continue.';

function reasonOf(lines: string[]): Pick<HsErrInfo, 'problematicFrame' | 'insufficientMemory'> {
  const at = lines.findIndex((line) => line.includes(FRAME_MARKER) || line.includes(MEMORY_MARKER));
  const marker = lines[at];
  if (marker === undefined) return { insufficientMemory: false };
  if (!marker.includes(FRAME_MARKER)) return { problematicFrame: marker, insufficientMemory: true };
  const [next, afterNext] = lines.slice(at + 1);
  // If Java couldn't name the frame, a line with only "#" follows, and then one with the error.
  const isLater =
    next?.trim() === '#' && afterNext?.includes('error occurred during error reporting');
  const problematicFrame = isLater ? afterNext : next;
  return { ...(problematicFrame !== undefined && { problematicFrame }), insufficientMemory: false };
}
