import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Windows/Libraries');

let wasTold = false;

/**
 * Modules that call Windows need a file that some virus scanners keep from loading. Their caller then
 * goes on without them.
 */
export async function tryLoad<T>(loading: Promise<T>): Promise<T | undefined> {
  try {
    return await loading;
  } catch (error) {
    if (!wasTold)
      log.warn('Something keeps a part of the program from loading:', errorMessage(error));
    wasTold = true;
    return undefined;
  }
}
