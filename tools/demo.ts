/**
 * Starts the program against stand-ins for every remote service, with a tiny game that really
 * starts, prints and ends: everything can be tried without an account or a network.
 */
import { spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { startServices } from '../tests/services/all.ts';
import { passSignals } from './prepare.mjs';

const root = path.join(import.meta.dirname, '..');
// Kept between runs, as a player's own folder is.
const home = process.env.TARNWICK_HOME ?? path.join(root, '.demo');
mkdirSync(home, { recursive: true });

const services = await startServices();
console.log(`The demo keeps its files in ${home}. Any offline name signs in.`);

const program = spawn(
  process.execPath,
  [path.join(root, 'main/entry.js'), ...process.argv.slice(2)],
  {
    stdio: 'inherit',
    env: { ...process.env, ...services.environment(home), TARNWICK_HOME: home },
  },
);
passSignals(program);
program.on('close', async (code) => {
  await services.stop();
  process.exitCode = code ?? 1;
});
