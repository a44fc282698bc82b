import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { startServices, type Services } from '../services/all.ts';
import { Program, waitFor, type ProgramOptions } from './program.ts';

const { version } = JSON.parse(
  readFileSync(path.join(import.meta.dirname, '../../package.json'), 'utf8'),
) as { version: string };

let services: Services;
const started: Program[] = [];

beforeAll(async () => {
  services = await startServices();
});
afterEach(async () => {
  await Promise.all(started.splice(0).map((program) => program.remove()));
});
afterAll(() => services.stop());

async function start(options?: ProgramOptions): Promise<Program> {
  const program = await Program.start(services, options);
  started.push(program);
  return program;
}

test('the window opens, asks the back end and ends with code 0', async () => {
  const program = await start();
  expect(await program.api((api) => api.app.getVersion())).toBe(version);
  expect(await program.quit()).toBe(0);
  expect(program.log()).toContain('Shutting down');
});

test('a second copy hands over its arguments and ends with code 0', async () => {
  const first = await start();
  await first.window();
  const second = await start({ home: first.home, args: ['--hidden'] });
  expect(await second.ended).toBe(0);
  await waitFor('the hand-over', async () =>
    first.log().includes('Second instance launched hidden') ? true : undefined,
  );
  expect(first.process.exitCode).toBeNull();
});

test('settings survive a restart', async () => {
  const first = await start();
  await first.api((api) => api.settings.set({ notifyGameSnapshot: true }));
  expect(await first.quit()).toBe(0);
  const again = await start({ home: first.home });
  expect(await again.api((api) => api.settings.get('notifyGameSnapshot'))).toBe(true);
});

test('a request that nobody serves fails with a clear text', async () => {
  const program = await start();
  const answer = program.api((api) => api.updater.moveToApplications());
  await expect(answer).rejects.toThrow('is not available in this version');
});

test('a broken endpoint file is named in one line and nothing starts', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'tarnwick-app-'));
  const broken = path.join(home, 'broken.json');
  writeFileSync(broken, '{ "MODRINTH_API_BASE": ');
  const program = await start({ home, env: { TARNWICK_ENDPOINTS: broken } });
  expect(await program.ended).toBe(1);
  expect(program.output.trim().split('\n')).toHaveLength(1);
  expect(program.output).toContain(broken);
});
