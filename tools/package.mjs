/*
 * Prepares and builds first, because `package.ts` packs the built files.
 */
import path from 'node:path';
import { become, build, nodeFile, prepare, root } from './prepare.mjs';

await prepare();
await build();

become(nodeFile(), [path.join(root, 'tools/package/package.ts')]);
