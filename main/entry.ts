import { enableCompileCache } from 'node:module';
import path from 'node:path';
import { USER_DATA_DIR } from './core/paths.ts';

// Read and checked sources are kept between starts, which halves the time to the window.
enableCompileCache(path.join(USER_DATA_DIR, 'compile-cache'));

const { start } = await import('./start.ts');
await start(process.argv.slice(2));
