import { existsSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServices, type Services } from '../services/all.ts';
import { Program, waitFor } from './program.ts';

let services: Services;
let program: Program;
let drive: string;

beforeAll(async () => {
  services = await startServices();
  drive = mkdtempSync(path.join(tmpdir(), 'tarnwick-drive-'));
});
afterAll(async () => {
  await program.remove();
  await services.stop();
  rmSync(drive, { recursive: true, force: true });
});

/** The data folder of the running program, as soon as it is that one. */
function dataIn(folder: string): Promise<true> {
  return waitFor(`the data in ${folder}`, async () => {
    const { current } = await program.api((api) => api.dataDir.get());
    return current === folder ? true : undefined;
  });
}

const instanceFolders = () =>
  program.api(async (api) => {
    await api.instances.initialize();
    return (await api.storage.getSummary()).instances.map(({ directory }) => directory);
  });

test('the data moves, is waited for when its drive is gone, and is found again', async () => {
  program = await Program.start(services);
  const home = path.join(program.home, 'data');
  const moved = path.join(drive, 'games');
  expect(await instanceFolders()).toContain(path.join(home, 'instances/latest-release'));
  writeFileSync(path.join(home, 'instances/latest-release/options.txt'), 'fov:1');

  const change = (folder: string) =>
    program.api((api, target: string) => api.dataDir.change(target), folder);
  expect(await change(path.join(home, 'inside'))).toEqual({ success: false, error: 'nested' });
  expect(await change(moved)).toEqual({ success: true });
  await dataIn(moved);
  expect(await instanceFolders()).toContain(path.join(moved, 'instances/latest-release'));
  expect(existsSync(path.join(moved, 'instances/latest-release/options.txt'))).toBe(true);

  const { home: launcher } = program;
  await program.end();
  renameSync(moved, `${moved}-unplugged`);
  program = await Program.start(services, { home: launcher });
  const page = await program.window();
  await page.waitForSelector('#datadir-error-title');
  // What needs the data waits with the start, and doesn't make the folder anew.
  const versions = program.api((api) => api.versions.getVanilla());
  await page.evaluate(`window.api.dataDir.recover('retry')`);
  await waitFor('the second attempt', async () =>
    program.log().split('Data directory unavailable').length > 2 ? true : undefined,
  );
  expect(existsSync(moved)).toBe(false);
  renameSync(`${moved}-unplugged`, moved);
  await page.evaluate(`window.api.dataDir.recover('retry')`);
  expect((await versions).versions.length).toBeGreaterThan(0);
  expect(await instanceFolders()).toContain(path.join(moved, 'instances/latest-release'));
});
