/*
 * Tests `build` on a tiny project in a temporary folder, made anew for each test. The copied
 * script takes its root from its own place, so it builds that folder and not the real project.
 * Each build runs in a Node.js process of its own, judged by what it prints and what then lies in
 * `dist`.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

const project = path.join(import.meta.dirname, '..');

let root: string;

beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'prepare-'));
  for (const file of ['tools/prepare.mjs', 'tools/packages.mjs', 'main/core/user-data-dir.js']) {
    cpSync(path.join(project, file), path.join(root, file));
  }
  // A junction needs no special rights on Windows, as other links to folders may.
  symlinkSync(path.join(project, 'node_modules'), path.join(root, 'node_modules'), 'junction');
  for (const folder of ['renderer', 'bridge', 'resources']) mkdirSync(path.join(root, folder));
  write('package.json', '{ "type": "module" }');
  write('package-lock.json', '{ "packages": {} }');
  write('renderer/main.html', 'first');
  write('main/entry.js', 'console.log("first");');
  write('vite.config.ts', configFor('renderer/main.html'));
  write('vite.main.config.ts', configFor('main/entry.js'));
});
afterEach(() => rmSync(root, { recursive: true }));

function write(file: string, text: string): void {
  writeFileSync(path.join(root, file), text);
}

/** Names a cache of its own: the usual one lies among the packages, which the project itself uses too. */
function configFor(input: string): string {
  return `export default {
    root: ${JSON.stringify(path.dirname(input))},
    cacheDir: '../cache',
    build: {
      emptyOutDir: true,
      rolldownOptions: {
        input: ${JSON.stringify(path.join(root, input))},
        output: { entryFileNames: '[name].js' },
      },
    },
  };`;
}

/**
 * Without `home`, `build` doesn't ask whether a launcher is open. An empty result means that it
 * printed neither a notice nor an error.
 */
async function build(home = ''): Promise<string> {
  const script = `import { build } from './tools/prepare.mjs'; await build(${JSON.stringify(home)});`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], { cwd: root });
  let printed = '';
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (printed += text));
  await once(child, 'close');
  return printed;
}

const built = (): string => readFileSync(path.join(root, 'dist/renderer/main.html'), 'utf8');

test('two starts at once build side by side', async () => {
  expect(await Promise.all([build(), build()])).toEqual(['', '']);
  // A leftover such as `renderer.new-123`, named after the process that built it, would show up
  // here.
  expect(readdirSync(path.join(root, 'dist')).toSorted()).toEqual(['main', 'renderer']);
});

test('nothing is built under the open windows of a launcher', async () => {
  await build();
  // Builds are dated to their beginning, so this later write makes the renderer outdated, but not
  // `dist/main`.
  write('renderer/main.html', 'second');
  const socket =
    process.platform === 'win32'
      ? `\\\\.\\pipe\\${path.basename(root)}`
      : path.join(root, 'socket');
  write('copy.address', socket);
  // Plays the open launcher: it listens at the address in `copy.address` until it is closed below.
  const launcher = createServer().listen(socket);
  await once(launcher, 'listening');
  expect(await build(root)).toContain('Quit it first');
  expect(built()).toContain('first');
  launcher.close();
  expect(await build(root)).toBe('');
  expect(built()).toContain('second');
});
