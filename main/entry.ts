import { enableCompileCache } from 'node:module';
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { USER_DATA_DIR } from './core/paths.ts';

// Read and checked sources are kept between starts, which halves the time to the window.
enableCompileCache(path.join(USER_DATA_DIR, 'compile-cache'));

const args = process.argv.slice(2);
const { openDesktop } = await import('./open-desktop.ts');
await openDesktop(args, (later) => {
  void import('./start.ts').then(({ receiveSecondCopy }) => receiveSecondCopy(later));
});

// The browser is on its way; loading the rest would hold back what it is waiting for.
await setImmediate();
const { start } = await import('./start.ts');
await start(args);
