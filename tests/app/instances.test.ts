/*
 * Takes one instance through creation, installation, the display of its pictures, a restart and
 * deletion. The second start uses the same home folder and services and takes the place of
 * `program`, so the cleanup at the end removes whichever program is current.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServices, type Services } from '../services/all.ts';
import { widthOfPicture } from './pictures.ts';
import { Program } from './program.ts';

let services: Services;
let program: Program;

beforeAll(async () => {
  services = await startServices();
  program = await Program.start(services);
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

test('instances are created, installed, shown and kept', async () => {
  const picture = sharp({ create: { width: 12, height: 8, channels: 3, background: 'red' } });
  const png = await picture.png().toBuffer();
  const icon = `data:image/png;base64,${png.toString('base64')}`;
  const created = await program.api(async (api, icon: string) => {
    await api.instances.initialize();
    // The listener is set before the creation is requested, so that a quick installation can't end
    // unheard.
    const ended = new Promise((resolve) => api.installation.onComplete(resolve));
    const { versions } = await api.versions.getModded('fabric');
    const result = await api.instances.create({
      name: 'My Game',
      icon,
      versionEntry: versions[0]!,
    });
    await ended;
    return result;
  }, icon);
  expect(created).toMatchObject({ success: true, instance: { id: 'my-game', gameType: 'fabric' } });

  const folder = program.inInstance('my-game');
  mkdirSync(path.join(folder, 'screenshots'));
  writeFileSync(path.join(folder, 'screenshots', 'a (1).png'), png);
  const { icon: stored = '' } = created.success ? created.instance : {};
  expect(await widthOfPicture(program, stored)).toBe(12);
  expect(await widthOfPicture(program, 'quenfall-screenshot://my-game/a%20(1).png')).toBe(12);
  // `%2F` decodes to a slash, so this name points out of the screenshots folder. A width of 0
  // means that the picture didn't load.
  expect(await widthOfPicture(program, 'quenfall-screenshot://my-game/..%2Fa.png')).toBe(0);

  expect(await program.quit()).toBe(0);
  const { home } = program;
  program = await Program.start(services, { home });
  const records = await program.api((api) => api.instances.initialize());
  // The list must have exactly three records; `{}` accepts whatever the first two are. The icon's
  // address must have outlived the restart.
  expect(records).toMatchObject([{}, {}, { id: 'my-game', installComplete: true, icon: stored }]);
  expect(await program.api((api) => api.instances.delete('my-game'))).toEqual({ success: true });
  expect(existsSync(folder)).toBe(false);
});
