/** Runs a script on the Node.js in `node_modules`: `node tools/run.mjs FILE [ARGUMENTS]` */
import { become, nodeFile, prepare } from './prepare.mjs';

await prepare();
become(nodeFile(), process.argv.slice(2));
