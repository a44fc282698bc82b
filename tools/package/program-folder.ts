import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { writeStarter } from './starter.ts';

const root = path.join(import.meta.dirname, '../..');

/** What the program reads while it runs, and the licences that players must get. */
const PARTS = ['dist/main', 'dist/renderer', 'resources', 'licenses', 'build-settings.json'];

/** Makes the folder that players get: the program, its packages and its own Node.js. */
export function makeProgramFolder(folder: string, version: string): void {
  const program = path.join(folder, 'versions', version);
  mkdirSync(path.join(program, 'runtime'), { recursive: true });
  for (const part of [...PARTS, ...runtimePackages()]) copyPart(part, program);
  const description = JSON.parse(readFileSync(path.join(root, 'package.json'), 'utf8')) as object;
  writeFileSync(path.join(program, 'package.json'), JSON.stringify({ ...description, version }));
  const runtime = path.basename(process.execPath);
  cpSync(process.execPath, path.join(program, 'runtime', runtime));

  writeFileSync(path.join(folder, 'current'), `${version}\n`);
  writeStarter(folder);
}

/** Returns the packages that the program needs, without Node.js: that is copied into `runtime`. */
function runtimePackages(): string[] {
  const { packages } = JSON.parse(readFileSync(path.join(root, 'package-lock.json'), 'utf8')) as {
    packages: Record<string, { dev?: boolean; bin?: { node?: string } }>;
  };
  return Object.entries(packages)
    .filter(([name, { dev, bin }]) => name !== '' && !dev && !bin?.node)
    .map(([name]) => name);
}

function copyPart(part: string, program: string): void {
  const source = path.join(root, part);
  // Packages for other systems aren't installed here, and `build-settings.json` is optional.
  if (!existsSync(source)) return;
  cpSync(source, path.join(program, part), {
    recursive: true,
    // Leaves out packages inside of a package: `makeProgramFolder` copies them separately.
    filter: (file) => !file.slice(source.length).includes('node_modules'),
  });
}
