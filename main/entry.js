import { enableCompileCache, registerHooks } from 'node:module';
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { USER_DATA_DIR } from './core/user-data-dir.js';
import { goOnWithoutConsole, WITHOUT_CONSOLE } from './platform/win32/without-console.js';

// Sources are kept between starts as they were read and compiled. This file, and what it reads before
// this line, is plain JavaScript: for a single module in TypeScript the runtime would load its
// compiler, which takes longer than all the rest up to the window.
enableCompileCache(path.join(USER_DATA_DIR, 'compile-cache'));

// The program's own imports say exactly where a file lies. The runtime would look after each of them
// all the same, which is a quarter of the time that loading takes.
registerHooks({
  resolve: (name, context, next) =>
    name.startsWith('.') && name.endsWith('.ts')
      ? { url: new URL(name, context.parentURL).href, shortCircuit: true }
      : next(name, context),
});

const args = process.argv.slice(2);
if (args.includes(WITHOUT_CONSOLE)) goOnWithoutConsole(args);

const { openDesktop } = await import('./open-desktop.ts');
await openDesktop(args, (later) => {
  void import('./start.ts').then(({ receiveSecondCopy }) => receiveSecondCopy(later));
});

// The browser is on its way; loading the rest would hold back what it is waiting for.
await setImmediate();
const { start } = await import('./start.ts');
await start(args);
