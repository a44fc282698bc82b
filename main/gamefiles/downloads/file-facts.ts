import { statusOf } from '../../base/files/status.ts';
import type { FileFacts } from '../../base/files/versioned-cache.ts';

/** The size and time of a file. Undefined when there is none, or it can't be reached. */
export async function factsOf(file: string): Promise<FileFacts | undefined> {
  const status = await statusOf(file);
  return status?.isFile() ? status : undefined;
}
