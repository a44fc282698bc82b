/*
 * Runs the project's checks and exits with 0 only if they all passed. The static checks and unit
 * tests run side by side, each holding back its output until it ends; the tests of the whole
 * program follow alone and print directly. With `--static`, the search for a browser, the build
 * and both groups of tests are left out.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { passedOver } from '../tests/programs.js';
import { build, fail, missingBrowser, nodeFile, prepare, root, run } from './prepare.mjs';

const bin = (file) => path.join(root, 'node_modules', file);

const vitest = bin('vitest/vitest.mjs');

/** Checks that only read the sources. */
const staticChecks = [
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
];
const unitTests = ['Unit tests', [vitest, 'run', '--project', 'unit', '--project', 'pages']];
/** These tests start whole programs, so they run alone: other checks would slow them down. */
const programTests = ['Tests of the whole program', [vitest, 'run', '--project', 'app']];

const isQuick = process.argv.includes('--static');
await prepare();
if (!isQuick) {
  const missing = missingBrowser();
  if (missing) fail(missing);
  // Gets no `home`, so an open launcher doesn't keep it from building.
  await build();
}

/**
 * A failed check gives false instead of rejecting, so the others still run to their end and are
 * counted.
 */
const passed = await Promise.all([...staticChecks, ...(isQuick ? [] : [unitTests])].map(runAside));
if (!isQuick) {
  const [name, args] = programTests;
  console.log(`\n${name}`);
  passed.push(tell(name, run(nodeFile(), args)));
  for (const { tests, package: name } of passedOver()) {
    console.log(`\nPassed over: the tests ${tests}. They need the package ${name}.`);
  }
}
const failures = passed.filter((isPassed) => !isPassed).length;
console.log(`\nchecks: ${passed.length - failures} passed, ${failures} failed`);
process.exit(failures === 0 ? 0 : 1);

/** Runs a check, and prints its output in one piece when it has ended. */
async function runAside([name, args]) {
  // Tools often drop colours when they write to a pipe, so they are forced if this process prints
  // to a terminal.
  const child = spawn(nodeFile(), args, {
    cwd: root,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: { ...process.env, ...(process.stdout.isTTY && { FORCE_COLOR: '1' }) },
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => (output += text));
  }
  // Unlike `exit`, `close` comes after both streams have ended, so `output` is complete.
  const [code] = await once(child, 'close');
  console.log(`\n${name}\n${output}`.trimEnd());
  return tell(name, code);
}

/**
 * A check ended by a signal has the code null, which counts as failed too.
 */
function tell(name, code) {
  if (code !== 0) console.error(`${name}: failed`);
  return code === 0;
}
