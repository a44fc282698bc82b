/** Writes all that a release offers on this system into `release/`. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { VERSION } from '../../main/core/version.ts';
import { makeProgramFolder } from './program-folder.ts';
import { writeRelease } from './release.ts';

const target = path.join(import.meta.dirname, '../../release');
const folder = mkdtempSync(path.join(tmpdir(), 'tarnwick-package-'));
try {
  rmSync(target, { recursive: true, force: true });
  makeProgramFolder(folder, VERSION);
  const archive = await writeRelease(folder, VERSION, target);
  console.log(`release/${archive} holds Tarnwick ${VERSION} for this system.`);
} finally {
  rmSync(folder, { recursive: true, force: true });
}
