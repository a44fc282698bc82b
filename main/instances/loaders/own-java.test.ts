/*
 * Tests that versions can be installed when the player's Java is for another processor than the
 * computer's. The suite runs on Linux and changes what the process reports about its platform,
 * then takes three kinds of instances through the same steps. They share one `Installations`,
 * which is started once and reset before each test.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { Installations } from '../../../tests/installations.ts';
import { optifineInstaller } from '../../../tests/services/optifine.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { DATA_DIR } from '../../core/paths.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { getGameRunner } from '../launch/game-runner.ts';
import { installOrRepairInstance } from '../launch/repair-instance.ts';

/**
 * The Mac has Intel's processor and the player's Java is for Apple's. Players have it the other way
 * round, but then the installers' programs need Rosetta, which other systems lack.
 */
describe.runIf(platformInfo.isLinux)('on a Mac, with a Java for another processor', () => {
  const java = path.join(DATA_DIR, 'java');
  let installations: Installations;

  beforeAll(async () => {
    // These changes precede `Installations.start`, so whatever reads the platform from then on
    // sees a Mac with x64. `process.platform` is read-only, hence `defineProperty` instead of an
    // assignment.
    Object.assign(platformInfo, { isMacOS: true, isLinux: false });
    Object.defineProperty(process, 'platform', { value: 'darwin' });
    Object.defineProperty(process, 'arch', { value: 'x64' });
    installations = await Installations.start();
  });
  afterAll(() => installations.services.stop());
  beforeEach(async () => {
    await installations.reset();
    // Written after the reset, so each test has the file whatever the reset clears. Its eight
    // bytes are no program that could run.
    writeFileSync(java, Buffer.from('cffaedfe0c000001', 'hex'));
  });

  // Each function returns an instance's id. They are called inside the test, not while tests are
  // collected, because `installations` exists only after `beforeAll`.
  const roads: Record<string, () => Promise<string>> = {
    async Forge() {
      const { versions } = await getVersionCache().getModdedManifest('forge');
      const entry = versions.find(({ minecraft }) => minecraft === '1.20.1');
      return installations.create('Test', entry!);
    },
    async OptiFine() {
      const filePath = path.join(DATA_DIR, 'picked.jar');
      writeFileSync(filePath, await optifineInstaller());
      return (await installations.api.installation.importOptifine({ filePath })).instanceId;
    },
    'the newest version': async () => 'latest-release',
  };

  it.each(Object.keys(roads))('%s can be played once it is installed', async (name) => {
    const id = await roads[name]!();
    await installations.ended(id);
    // Set only after `ended`, so the installation below is the one that has to deal with this
    // Java.
    installations.instances.updateInstance(id, { javaPath: java });
    expect(await installOrRepairInstance(id, 'install')).toEqual({ success: true });
    expect(await getGameRunner().isInstalled(id)).toMatchObject({ installed: true });
    const version = await installations.instances.resolvePlayedVersion(id);
    // The process reports x64, so "arm64" here shows that the version follows the player's Java
    // and not the computer.
    expect(version).toMatchObject({ gameArch: 'arm64' });
  });
});
