import type { ContentType } from '../../../bridge/records/content.ts';
import type { ImportFolder } from '../../../bridge/records/instance-files.ts';
import { CONTENT_FOLDER_TYPES } from '../content-browser-store.svelte.ts';
import { QuestionStore } from '../question-store.svelte.ts';

/** A file on the user's disk that an instance gets a copy of. */
export interface ImportFileRef {
  path: string;
  /** The folder inside the instance that gets the copy. */
  subdir: ImportFolder;
}

export function typeOfFile({ subdir }: ImportFileRef): ContentType {
  return CONTENT_FOLDER_TYPES[subdir];
}

interface FilesToAdd {
  files: readonly ImportFileRef[];
  /** Whether only Forge and NeoForge can use the files. */
  forgeOnly: boolean;
}

/** Asks the user which instance gets the files. `pick` returns its id. */
class AddToInstanceStore extends QuestionStore<FilesToAdd, string | null> {
  pick(
    files: readonly ImportFileRef[],
    { forgeOnly = false }: { forgeOnly?: boolean } = {},
  ): Promise<string | null> {
    return this.open({ files, forgeOnly });
  }
}

export const addToInstanceStore = new AddToInstanceStore(null);
