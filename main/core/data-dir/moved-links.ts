import { randomUUID } from 'node:crypto';
import { readlink, symlink } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { entriesOf } from '../../base/files/folder-entries.ts';
import { renameReplacing } from '../../base/files/move.ts';
import { realPlace } from '../../base/files/real-place.ts';
import { isInsidePath } from '../../base/files/safe-paths.ts';
import { statusOf } from '../../base/files/status.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('DataDir');

export interface LinkMove {
  source: string;
  target: string;
  /** Whether an entry at the top of the source is moved. The others stay there. */
  isMoved: (name: string) => boolean;
}

/**
 * Replaces the links that the move breaks: relative ones that lead out of the data, and absolute ones
 * that lead into it. `folder` is the target, or where the copies wait until all have arrived. Calling
 * this again changes nothing, so a move that was killed meanwhile can go on.
 */
export async function mendLinks(folder: string, move: LinkMove): Promise<void> {
  // Either folder may itself be a link. Relative links inside start from the real folder.
  const [source, target] = [await realPlace(move.source), await realPlace(move.target)];

  /** The new place of what lay at `place` before the move. */
  const newPlaceOf = (place: string): string => {
    const root = [source, move.source].find((root) => isInsidePath(place, root));
    if (root === undefined) return place;
    // The lengths of both paths say nothing: on macOS, "é" may be one character or two.
    const inner = partsOf(place).slice(partsOf(root).length);
    const [top] = inner;
    return top === undefined || move.isMoved(top) ? path.join(target, ...inner) : place;
  };

  const mend = async (link: string): Promise<void> => {
    const text = await readlink(link);
    const parent = path.dirname(path.relative(folder, link));
    const destination = newPlaceOf(path.resolve(source, parent, text));
    if (path.resolve(target, parent, text) === destination) return;
    const anew = `${link}.${randomUUID().slice(0, 8)}`;
    // Only Windows needs the kind of link. A junction needs no administrator's rights there. It suits
    // all copies that still wait: on Windows, `copyTrees` copies a file in place of a link to it.
    const isFile = (await statusOf(destination))?.isFile();
    await symlink(destination, anew, isFile ? 'file' : 'junction');
    await renameReplacing(anew, link);
  };

  for await (const link of linksIn(folder, move.isMoved)) {
    await mend(link).catch((error: unknown) => {
      log.warn(`The link ${link} may lead nowhere now:`, errorMessage(error));
    });
  }
}

function partsOf(place: string): string[] {
  return place.split(path.sep).filter(Boolean);
}

async function* linksIn(
  folder: string,
  isWanted: (name: string) => boolean = () => true,
): AsyncGenerator<string> {
  const entries = await entriesOf(folder).catch((error: unknown) => {
    log.warn(`Links in ${folder} may lead nowhere now:`, errorMessage(error));
    return [];
  });
  for (const entry of entries.filter(({ name }) => isWanted(name))) {
    const place = path.join(folder, entry.name);
    if (entry.isSymbolicLink()) yield place;
    else if (entry.isDirectory()) yield* linksIn(place);
  }
}
