/*
 * Opens the desktop first and loads start.ts only afterwards, handing the same arguments to both.
 */
import { enableCompileCache } from 'node:module';
import path from 'node:path';
import { USER_DATA_DIR } from './core/user-data-dir.js';
import { goOnWithoutConsole, WITHOUT_CONSOLE } from './platform/win32/without-console.ts';

// Later starts reuse what the runtime compiles from here on.
enableCompileCache(path.join(USER_DATA_DIR, 'compile-cache'));
process.setSourceMapsEnabled(true);

const args = process.argv.slice(2);
if (args.includes(WITHOUT_CONSOLE)) goOnWithoutConsole(args);

const { openDesktop } = await import('./open-desktop.ts');
const { failStart } = await import('./core/steps.ts');
// start.ts is imported only when a second copy reports, so registering this callback doesn't load
// it early.
await openDesktop(args, async (...later) => {
  const { receiveSecondCopy } = await import('./start.ts');
  receiveSecondCopy(...later);
});

/**
 * failStart was loaded beforehand, so it is at hand when this import fails.
 */
const { start } = await import('./start.ts').catch(failStart);
await start(args);
