import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Windows/Libraries');

let wasTold = false;

/**
 * Returns undefined if the module can't be loaded. Some virus scanners block a file that every
 * module needs to call Windows.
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
