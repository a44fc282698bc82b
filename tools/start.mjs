import path from 'node:path';
import { become, buildPages, nodeFile, prepare, root } from './prepare.mjs';

await prepare();
buildPages();

const args = process.argv.slice(2);
const isDemo = args[0] === '--demo';
become(nodeFile(), [
  // The runtime's own notices are no business of a player.
  '--disable-warning=ExperimentalWarning',
  path.join(root, isDemo ? 'tools/demo.ts' : 'main/entry.js'),
  ...(isDemo ? args.slice(1) : args),
]);
