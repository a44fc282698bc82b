import { statusOf } from '../../base/files/status.ts';
import type { FileFacts } from '../../base/files/versioned-cache.ts';

/** None when there is no file, or none that can be asked. */
export async function factsOf(file: string): Promise<FileFacts | undefined> {
  const status = await statusOf(file);
  return status?.isFile() ? status : undefined;
}
