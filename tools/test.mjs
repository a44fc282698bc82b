import path from 'node:path';
import { build, fail, missingBrowser, nodeFile, prepare, root, run } from './prepare.mjs';

const bin = (file) => path.join(root, 'node_modules', file);

const checks = [
  ['Format', [bin('prettier/bin/prettier.cjs'), '--check', '--log-level', 'warn', '.']],
  ['Lint', [bin('oxlint/bin/oxlint'), '--deny-warnings']],
  ['Types', [bin('typescript/bin/tsc'), '-p', '.']],
  [
    'Types of the pages',
    [
      bin('svelte-check/bin/svelte-check'),
      '--tsconfig',
      'renderer/tsconfig.json',
      '--fail-on-warnings',
      '--output',
      'human',
    ],
  ],
  ['Unit tests', [bin('vitest/vitest.mjs'), 'run', '--project', 'unit', '--project', 'pages']],
  ['Tests of the whole program', [bin('vitest/vitest.mjs'), 'run', '--project', 'app']],
];

await prepare();
const missing = missingBrowser();
if (missing) fail(missing);
build();

let failed = 0;
for (const [name, args] of checks) {
  console.log(`\n${name}`);
  if (run(nodeFile(), args) !== 0) {
    failed++;
    console.error(`${name}: failed`);
  }
}
console.log(`\nchecks: ${checks.length - failed} passed, ${failed} failed`);
process.exit(failed === 0 ? 0 : 1);
