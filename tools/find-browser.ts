// Ends with code 0 when the program will find a browser for its windows, else says what to install.
import { errorMessage } from '../main/base/errors.ts';
import { findBrowsers } from '../main/platform/browser/find.ts';

try {
  findBrowsers();
} catch (error) {
  console.error(errorMessage(error));
  process.exitCode = 1;
}
