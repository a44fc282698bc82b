import path from 'node:path';
import { USER_DATA_DIR } from '../main/core/user-data-dir.js';
import { become, build, demoHome, nodeFile, prepare, root } from './prepare.mjs';

const args = process.argv.slice(2);
const isDemo = args[0] === '--demo';

await prepare();
await build(isDemo ? demoHome : USER_DATA_DIR);

become(nodeFile(), [
  // The runtime's own notices are no business of a player.
  '--disable-warning=ExperimentalWarning',
  path.join(root, isDemo ? 'tools/demo.ts' : 'dist/main/entry.js'),
  ...(isDemo ? args.slice(1) : args),
]);
