import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll } from 'vitest';

/** Modules that keep files find an empty folder of this test, not that of whoever runs it. */
const home = mkdtempSync(path.join(tmpdir(), 'tarnwick-unit-'));
process.env.TARNWICK_HOME = home;
afterAll(() => rmSync(home, { recursive: true, force: true }));
