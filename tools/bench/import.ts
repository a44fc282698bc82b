/*
 * Times the copy of a game folder as an import does it, against cpSync, on 20,000 generated files.
 * The files are written once, then both ways copy them in turn into a target that is emptied
 * before the clock starts. The fastest round of either counts, and the temporary folder goes away
 * even after a failure.
 */
import { cpSync } from 'node:fs';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { copyGameFolder } from '../../main/content/imports/game-folder-copy.ts';

const FILES = 20_000;
const ROUNDS = 5;

/** Measures copying a large instance's game folder, against the runtime's own recursive copy. */
export async function run(): Promise<void> {
  const folder = await mkdtemp(path.join(tmpdir(), 'bench-import-'));
  const [source, target] = [path.join(folder, 'source'), path.join(folder, 'target')];
  // Nothing aborts this signal. It is there because the copy takes one.
  const { signal } = new AbortController();
  const copies = {
    ours: () => copyGameFolder({ source, target, keep: () => true, onEntry: () => {}, signal }),
    // cpSync blocks until it has finished; the async wrapper only gives both ways the same shape
    // for the loop.
    plain: async () => cpSync(source, target, { recursive: true }),
  };
  try {
    await makeGameFolder(source);
    const best = { ours: Infinity, plain: Infinity };
    for (let round = 0; round < ROUNDS; round++) {
      for (const who of ['ours', 'plain'] as const) {
        await rm(target, { recursive: true, force: true });
        await mkdir(target);
        const start = performance.now();
        await copies[who]();
        best[who] = Math.min(best[who], performance.now() - start);
      }
    }
    const ratio = (best.ours / best.plain).toFixed(2);
    console.log(
      `import ${FILES} files: ${ratio} times a plain recursive copy ` +
        `(${best.ours.toFixed(0)} ms, ${best.plain.toFixed(0)} ms)`,
    );
  } finally {
    await rm(folder, { recursive: true });
  }
}

/** Mostly small files in many folders, as configurations, worlds and resource packs are. */
async function makeGameFolder(source: string): Promise<void> {
  for (let n = 0; n < FILES; n++) {
    // File 1234 goes to saves/6/1234, since 1234 % 4 is 2 and 1234 / 200 rounds down to 6.
    const top = ['mods', 'config', 'saves', 'resourcepacks'][n % 4]!;
    const file = path.join(source, top, String(Math.floor(n / 200)), String(n));
    await mkdir(path.dirname(file), { recursive: true });
    // Multiples of 400 are multiples of 4 as well, so the 50 large files all land in mods. The
    // others have 3000 to 11,999 bytes.
    await writeFile(file, Buffer.alloc(n % 400 === 0 ? 1_000_000 : 3000 + (n % 9000), n));
  }
}
