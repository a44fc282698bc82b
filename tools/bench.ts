import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { build } from './prepare.mjs';

/**
 * Measures parts of the program against a plain baseline: those that are named, or all.
 * `npm run bench -- download files`
 */
const folder = path.join(import.meta.dirname, 'bench');
const all = readdirSync(folder)
  .filter((file) => file.endsWith('.ts'))
  .map((file) => path.basename(file, '.ts'));
const names = process.argv.length > 2 ? process.argv.slice(2) : all;

const unknown = names.filter((name) => !all.includes(name));
if (unknown.length > 0) {
  console.error(`There is no ${unknown.join(', ')}; there are: ${all.join(', ')}`);
  process.exit(1);
}

await build();
for (const name of names) {
  // Each benchmark has a process and a folder of its own: it finds nothing that another one has
  // loaded or left behind, and writes nothing into the player's folder.
  const home = mkdtempSync(path.join(tmpdir(), 'tarnwick-bench-'));
  const script = `import('./bench/${name}.ts').then(({ run }) => run());`;
  try {
    execFileSync(process.execPath, ['--eval', script], {
      cwd: import.meta.dirname,
      env: { ...process.env, TARNWICK_HOME: home },
      stdio: 'inherit',
    });
  } finally {
    rmSync(home, { recursive: true });
  }
}
