import path from 'node:path';
import { become, buildPages, node, prepare, root } from './prepare.mjs';

prepare();
buildPages();

become(node, [path.join(root, 'tools/package/package.ts')]);
