import path from 'node:path';
import { become, build, nodeFile, prepare, root } from './prepare.mjs';

await prepare();
build();

const args = process.argv.slice(2);
const isDemo = args[0] === '--demo';
become(nodeFile(), [
  // The runtime's own notices are no business of a player.
  '--disable-warning=ExperimentalWarning',
  path.join(root, isDemo ? 'tools/demo.ts' : 'dist/main/entry.js'),
  ...(isDemo ? args.slice(1) : args),
]);
