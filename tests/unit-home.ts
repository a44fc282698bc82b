import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll } from 'vitest';

/** An empty data folder for each test file, so that tests don't touch the developer's own. */
const home = mkdtempSync(path.join(tmpdir(), 'tarnwick-unit-'));
process.env.TARNWICK_HOME = home;
afterAll(() => rmSync(home, { recursive: true, force: true }));
