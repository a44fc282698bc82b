import path from 'node:path';
import { become, buildPages, nodeFile, prepare, root } from './prepare.mjs';

await prepare();
buildPages();

become(nodeFile(), [path.join(root, 'tools/package/package.ts')]);
