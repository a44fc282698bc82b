import { stat } from 'node:fs/promises';
import type { FileFacts } from '../../core/files/versioned-cache.ts';

/** None when there is no file, or none that can be asked. */
export async function factsOf(file: string): Promise<FileFacts | undefined> {
  try {
    const facts = await stat(file);
    return facts.isFile() ? facts : undefined;
  } catch {
    return undefined;
  }
}
